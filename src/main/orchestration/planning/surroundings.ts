import { existsSync } from 'node:fs'
import { join, relative } from 'node:path'
import { lendNeighbours, strayFolders } from '../../git/worktrees/lent/neighbours.ts'
import { linksIn, unsavedSubmodules } from '../../git/submodules.ts'
import { logOnLatestRun } from '../control.ts'
import { has, moduleFolders, read } from '../verification/markers.ts'
import { surround } from '../verification/place.ts'
import type { TaskRun } from '../taskRun.ts'

/** Puts beside the worktree what the repository is built with, and tells a worker how the place differs from the main checkout. */
export async function prepareSurroundings(run: TaskRun): Promise<string> {
  if (run.isWorkspace) return ''
  const { task, repoPath, cwd } = run
  const lent = await surround(repoPath, cwd, task.agentGuard)
  const notes = [
    neighbourNote(run, lent),
    submoduleNote(cwd, await orWarn(() => linksIn(cwd, {}))),
    mavenNote(cwd),
    prismaNote(cwd),
  ]
  return notes.map((note) => (note === '' ? '' : `\n\n${note}`)).join('')
}

/** A task can do without; other tasks' worktrees may be removed meanwhile. */
async function orWarn<T>(find: () => Promise<readonly T[]>): Promise<readonly T[]> {
  try {
    return await find()
  } catch (error) {
    console.warn('What lies around a worktree could not be found out', error)
    return []
  }
}

function neighbourNote({ cwd, repoCtx }: TaskRun, lent: readonly string[]): string {
  if (lent.length === 0 && !repoCtx?.others.length) return ''
  const places = lent.map((place) => relative(cwd, place)).join(', ')
  const copies = lent.length > 0 ? `, but for read-only copies of what the build needs (${places})` : ''
  return `Other repositories do not lie beside this worktree${copies}: what a command writes to "../" reaches none of them, and a change there is a task of its own.`
}

function submoduleNote(cwd: string, submodules: readonly string[]): string {
  if (submodules.length === 0) return ''
  const empty = submodules.filter((path) => !existsSync(join(cwd, path, '.git')))
  const advice = `Empty ones: ${empty.join(', ')}. Fill one that you need with \`git submodule update --init\` and its path.`
  return [
    `What you change inside a submodule (${submodules.join(', ')}) does not land with this task. If it needs such a change, say so in your reply.`,
    ...(empty.length > 0 ? [advice] : []),
  ].join(' ')
}

/** All checkouts on the computer share one folder for what "install" builds, and it has no place for two states of a version. */
function mavenNote(cwd: string): string {
  const folders = moduleFolders(cwd, ['node_modules', 'target'])
  if (!folders.some((folder) => read(cwd, join(folder, 'pom.xml')).includes('<modules>'))) return ''
  return "Never run `mvn install`: the user's checkout and other tasks would build with this task's modules. Test one module with `mvn -pl MODULE -am -DfailIfNoTests=false -Dsurefire.failIfNoSpecifiedTests=false -Dtest=CLASS test`."
}

/** One that npx fetches finds the client of the user's checkout. */
function prismaNote(cwd: string): string {
  if (!has(cwd, 'node_modules/.bin/prisma')) return ''
  return "Run Prisma as `npx prisma`, never with a version: any other one generates its client in the user's checkout."
}

/** What the user has heard of, by place. */
const told = new Map<string, string>()

function isNews(place: string, state: string): boolean {
  if (told.get(place) === state) return false
  told.set(place, state)
  return true
}

/**
 * Commands that write into a neighbour succeed beside the worktree, and nobody would miss their work before it is needed. The
 * checks get what the worker was lent as it was. What lies in submodules does not land either.
 */
export async function settleSurroundings({ task, isWorkspace, repoPath, cwd }: TaskRun): Promise<void> {
  if (isWorkspace) return
  await orWarn(() => lendNeighbours(repoPath, cwd, task.agentGuard ? repoPath : cwd))
  const strays = (await orWarn(() => strayFolders(repoPath))).filter(({ path, state }) => isNews(path, state))
  if (strays.length > 0) {
    logOnLatestRun(
      task.id,
      `Written beside the worktree, so no task and no repository has it: ${strays.map(({ path }) => path).join(', ')}. Bring what you need of it to its place, and delete the rest.`,
    )
  }
  const changed = (await orWarn(() => unsavedSubmodules(cwd))).join(', ')
  if (changed !== '' && isNews(cwd, changed)) {
    logOnLatestRun(
      task.id,
      `Changed inside a submodule, where no review looks and nothing lands from: ${changed}. Before you apply the task, commit and push there what you need, and undo the rest.`,
    )
  }
}
