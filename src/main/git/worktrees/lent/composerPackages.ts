import { constants, writeFileSync } from 'node:fs'
import { cp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { readIfExists } from '../../../base/files.ts'

/** What Composer notes of the packages that it has installed. */
export const INSTALLED = 'vendor/composer/installed.json'
/** Holds the same for as long as nobody has installed others there. */
const COPIED = 'vendor/composer/.kivo-copied'

/**
 * Gives a worktree's folder the PHP packages that are installed for it in the main checkout. PHP takes a file to be where it
 * really lies, so links would lead the packages, and with them the tests, to the main checkout's code. Copies stay, and serve
 * the agents too.
 */
export async function copyComposerPackages(folder: string, original: string): Promise<void> {
  const installed = readIfExists(join(original, INSTALLED))
  const present = readIfExists(join(folder, INSTALLED))
  const isOwn = present !== null && present !== readIfExists(join(folder, COPIED))
  if (installed === null || present === installed || isOwn) return
  const [source, target] = [join(original, 'vendor'), join(folder, 'vendor')]
  try {
    // First: what is left when this is cut short must not look whole.
    await rm(join(folder, INSTALLED), { force: true })
    await rm(target, { recursive: true, force: true })
    const mode = constants.COPYFILE_FICLONE
    const filter = (path: string): boolean => path !== join(original, INSTALLED)
    await cp(source, target, { recursive: true, verbatimSymlinks: true, mode, filter })
    // Last: without it a copy that was cut short is made anew.
    for (const note of [COPIED, INSTALLED]) writeFileSync(join(folder, note), installed)
  } catch (error) {
    console.warn('Could not copy the installed PHP packages', error)
    // They may be what fills the disk.
    await rm(target, { recursive: true, force: true })
  }
}
