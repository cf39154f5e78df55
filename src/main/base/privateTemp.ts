import { lstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sha256 } from './digest.ts'
import { canonicalPath } from './paths.ts'
import { userDataDir } from './userData.ts'

/**
 * The folder that holds the private temporary folders of this user and data folder, but for those of `makeSocketTemp`.
 * Agents are kept out of it by name, so that a folder made later is never open to an agent that started earlier.
 */
export function privateTempRoot(): string {
  return privateRootIn(tmpdir())
}

function privateRootIn(temporary: string): string {
  const uid = process.getuid?.() ?? 0
  const mark = sha256(`${uid}\0${userDataDir()}`).slice(0, 8)
  const root = join(temporary, `kivo-private-${mark}`)
  mkdirSync(root, { recursive: true, mode: 0o700 })
  const found = lstatSync(root)
  if (!found.isDirectory() || found.uid !== uid || (found.mode & 0o077) !== 0) {
    throw new Error(`The private temporary folder ${root} is not a folder of this user alone. Remove it and try again.`)
  }
  return root
}

/** A new private folder "kivo-<purpose>-…". Whoever makes one removes it on every way out. */
export function makePrivateTemp(purpose: string): string {
  return mkdtempSync(join(privateTempRoot(), `kivo-${purpose}-`))
}

/** With our own folders in it, a longer path leaves too little of the 103 bytes that macOS allows for that of a socket. */
const LONGEST_SOCKET_PARENT = 40

/** On macOS the temporary folder of a user has a long path, and agents are kept out of our entries in "/tmp" as well. */
function socketParent(): string {
  return Buffer.byteLength(canonicalPath(tmpdir())) > LONGEST_SOCKET_PARENT ? '/tmp' : tmpdir()
}

/** Where all private temporary folders are, also those to come. */
export function privateTempRoots(): readonly string[] {
  return [...new Set([tmpdir(), socketParent()].map(privateRootIn))]
}

/** As `makePrivateTemp`, with a path so short that programs can open sockets in the folder. Test runners and others do. */
export function makeSocketTemp(purpose: string): string {
  return mkdtempSync(join(privateRootIn(socketParent()), `kivo-${purpose}-`))
}

export function writePrivateFile(path: string, content: string | Uint8Array): void {
  writeFileSync(path, content, { mode: 0o600, flag: 'wx' })
}

export interface PrivateFile {
  readonly file: string
  /** For every way out. May be called more than once. */
  readonly cleanup: () => void
}

/** A new file in a private folder of its own. */
export function makePrivateFile(purpose: string, name: string, content: string): PrivateFile {
  const folder = makePrivateTemp(purpose)
  const cleanup = (): void => removePrivateTemp(folder)
  const file = join(folder, name)
  try {
    writePrivateFile(file, content)
  } catch (error) {
    cleanup()
    throw error
  }
  return { file, cleanup }
}

/** Removes a private folder; links in it are removed, not followed. */
export function removePrivateTemp(folder: string): void {
  rmSync(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 50 })
}

/** Removes what a core that was killed has left behind. Only for the holder of the instance lock. */
export function emptyPrivateTemp(): void {
  for (const entry of privateTempRoots().flatMap((root) => readdirSync(root).map((name) => join(root, name)))) {
    try {
      removePrivateTemp(entry)
    } catch (error) {
      // A project's checks may leave folders here that can't be written.
      console.warn('Could not remove a left over private folder', error)
    }
  }
}
