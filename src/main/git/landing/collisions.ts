import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { lookInside } from '../checkoutFiles.ts'
import { gitWithoutHooks as git, readGit } from '../run.ts'
import { dropStash } from '../stash.ts'

export const STASH_KEPT =
  'Could not restore your stashed changes. They are still in the stash; run `git stash pop` manually.'

/** Files in which the user's changes have collided with a landing's. All of theirs are in the stash then. */
export interface Collisions {
  /** Both are in the file, and marked. */
  readonly marked: readonly string[]
  /** Was written anew since, and lacks something of the user's. */
  readonly outdated: readonly string[]
  /** In conflict with main already: the user's changes are not in there. */
  readonly left: readonly string[]
  readonly stash: string | undefined
}

export const NO_COLLISIONS: Collisions = { marked: [], outdated: [], left: [], stash: undefined }

/** How long programs may take that write a file anew whenever its sources change. */
const PATIENCE_MS = 1500

const MARKED = /^<{7} [^]*^>{7} /m

/**
 * A list that a program makes of other files collides wherever two add to it, and is right again as soon as the program has seen
 * what has landed: then nothing is left to resolve. `tree` is what was written, `landed` what it was to become without the
 * user's changes.
 */
export async function withoutRewritten(
  repo: string,
  collisions: Collisions,
  tree: string,
  landed: string,
): Promise<Collisions> {
  const { marked, left, stash } = collisions
  if (marked.length === 0 || stash === undefined) return collisions
  const blob = async (commit: string, path: string): Promise<string> =>
    readGit(repo, ['cat-file', 'blob', `${commit}:${path}`]).catch(() => '')
  const texts = []
  for (const path of marked) if (MARKED.test(await blob(tree, path))) texts.push(path)
  const read = (path: string): string | undefined =>
    lookInside(repo, path)?.isFile() ? readFileSync(join(repo, path), 'utf8') : undefined
  const isAnew = (path: string): boolean => !MARKED.test(read(path) ?? '<<<<<<< \n>>>>>>> ')
  const deadline = performance.now() + PATIENCE_MS
  while (!texts.every(isAnew) && performance.now() < deadline) await sleep(50)
  const anew = texts.filter(isAnew)
  if (anew.length === 0) return collisions

  const entries = await readGit(repo, ['--literal-pathspecs', 'ls-tree', '-z', landed, '--', ...anew])
  await git(repo, ['update-index', '-z', '--index-info'], { input: entries })
  const linesOf = (text: string): ReadonlySet<string> => new Set(text.split(/\r?\n/))
  const outdated = []
  for (const path of anew) {
    const [before, own] = [linesOf(await blob(`${stash}^1`, path)), linesOf(await blob(stash, path))]
    const now = linesOf(read(path) ?? '')
    if (![...own].every((line) => before.has(line) || now.has(line))) outdated.push(path)
  }
  const rest = marked.filter((path) => !anew.includes(path))
  if (rest.length + outdated.length + left.length > 0) return { ...collisions, marked: rest, outdated }
  await dropStash(repo, stash)
  return NO_COLLISIONS
}
