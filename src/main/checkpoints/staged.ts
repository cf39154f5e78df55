import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { gitWithoutHooks, pathOf, readGit, splitNul } from '../git/run.ts'
import { toCall } from '../git/worktrees/beside/calls.ts'
import { stepsOf } from '../git/worktrees/beside/said.ts'
import { bundleFolder } from './bundle.ts'
import { writePrivateJson } from './storage.ts'
import type { GitCheckpoint, TurnCheckpoint } from './types.ts'

// Agents without a guard stage what they change. The user's next commit would bring it, also after its Undo.

/**
 * Where the index differs from the last commit: by path its mode and id, of a deleted file zeros. Of one with open conflicts a
 * line for each side, which ends with the side's number.
 */
export type Staged = Readonly<Record<string, string>>

export function addSide(index: Map<string, string>, path: string, side: string): void {
  const others = index.get(path)
  index.set(path, others === undefined ? side : `${others}\n${side}`)
}

interface Notes {
  readonly before: Staged
  /** As the turn has left it. */
  readonly after?: Staged
}

type Place = Pick<GitCheckpoint, 'id' | 'manifestPath'>

function notes({ id, manifestPath }: Place): string {
  return join(dirname(manifestPath), `staged-${id}.json`)
}

/** Undefined for a checkpoint of a version that kept none. */
function readNotes(place: Place): Notes | undefined {
  return existsSync(notes(place)) ? (JSON.parse(readFileSync(notes(place), 'utf8')) as Notes) : undefined
}

export function keepStaged(place: Place, before: Staged): void {
  writePrivateJson(notes(place), { before } satisfies Notes)
}

export function keepStagedByTurn(place: Place, after: Staged): void {
  const kept = readNotes(place)
  if (kept) writePrivateJson(notes(place), { ...kept, after } satisfies Notes)
}

/** What the turn's agent has given to its tools: `noteEdit` keeps it there. */
export const editsFile = (bundle: string): string => join(bundle, 'edits')

export function editsOf(checkpoint: TurnCheckpoint): readonly string[] {
  const file = editsFile(bundleFolder(checkpoint))
  const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : []
  return lines.map((line) => JSON.parse(line) as string)
}

const STAGING = ['add', 'stage', 'rm', 'mv', 'reset', 'restore', 'stash', 'checkout', 'apply']

function stages(step: readonly string[]): boolean {
  const git = step.findIndex((word) => /(?:^|[/(`])git$/.test(word))
  return git !== -1 && STAGING.includes(toCall(step.slice(git)).kind)
}

/**
 * What the index needs to be as it was, in the form that git takes. `isUndone` tells of the files that go back themselves;
 * of others, only what still is as the turn has left it.
 */
export async function planUnstaging(
  checkpoint: GitCheckpoint,
  isUndone: (path: string) => boolean,
  mayStage: boolean,
): Promise<readonly string[]> {
  const { before, after } = readNotes(checkpoint) ?? {}
  if (!before) return []
  // The user stages files meanwhile, too.
  const hasStaged = mayStage && editsOf(checkpoint).flatMap(stepsOf).some(stages)
  const args = [
    'diff',
    '--cached',
    '--ita-visible-in-index',
    '--raw',
    '--no-abbrev',
    '--no-renames',
    '--ignore-submodules=dirty',
    '-z',
  ]
  const pieces = splitNul(await readGit(checkpoint.repoPath, args))
  const committed = new Map<string, string>()
  const now = new Map<string, string>()
  for (let at = 0; at < pieces.length; at += 2) {
    const [mode, newMode, id, newId] = pieces[at]!.slice(1).split(' ')
    committed.set(pieces[at + 1]!, `${mode} ${id}`)
    now.set(pieces[at + 1]!, `${newMode} ${newId}`)
  }
  const unmerged = new Map<string, string>()
  for (const entry of splitNul(await readGit(checkpoint.repoPath, ['ls-files', '--unmerged', '-z']))) {
    addSide(unmerged, pathOf(entry), entry.slice(0, entry.indexOf('\t')))
  }
  for (const [path, sides] of unmerged) now.set(path, sides)
  return [...new Set([...Object.keys(before), ...now.keys()])].flatMap((path) => {
    const isOfTurn = isUndone(path) || (hasStaged && after !== undefined && after[path] === now.get(path))
    const wanted = before[path] ?? committed.get(path)
    return isOfTurn && wanted !== undefined && before[path] !== now.get(path) ? entriesOf(path, wanted) : []
  })
}

function entriesOf(path: string, staged: string): readonly string[] {
  const entries = staged.split('\n').map((side) => `${side}\t${path}`)
  const [, id = '', side] = staged.split(/[ \n]/)
  // A side comes beside what is staged, not in its place.
  return side === undefined ? entries : [`000000 ${'0'.repeat(id.length)}\t${path}`, ...entries]
}

export async function unstage(repo: string, entries: readonly string[]): Promise<void> {
  if (entries.length === 0) return
  // A file can't be staged as long as a folder is in its place.
  const goneFirst = entries.toSorted((a, b) => Number(b.startsWith('000000')) - Number(a.startsWith('000000')))
  await gitWithoutHooks(repo, ['update-index', '-z', '--index-info'], { input: `${goneFirst.join('\0')}\0` })
}
