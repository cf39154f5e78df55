import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, dirname, join, relative, resolve } from 'node:path'
import type { Env } from '../base/env.ts'
import { readIfExists, replaceText } from '../base/files.ts'
import { inside } from '../base/paths.ts'
import { type TaskWorktree, taskWorktreeOf } from './taskWorktree.ts'

const WORKSPACE = 'go.work'

/** Of a line in it; a comment counts as one. */
const WORD = /"[^"]*"|`[^`]*`|\/\/.*|\S+/g

function folderOf(word: string, file: string): string | undefined {
  const name = word.replaceAll(/^["`]|["`]$/g, '')
  return /^(?:\.{1,2}$|\.{0,2}\/(?!\/))/.test(name) ? resolve(dirname(file), name) : undefined
}

/**
 * A task's worktree lies inside the main checkout, and Go looks for a "go.work" upward. One from there names the user's own
 * folders and not the worktree, where Go then refuses every command. It gets the same workspace with itself in it.
 */
export function withOwnGoWorkspace(folder: string, env: Env): Env {
  const worktree = taskWorktreeOf(folder)
  if (worktree === undefined || env['GOWORK']) return env
  const found = findAbove(folder, WORKSPACE)
  if (found === undefined || inside(worktree.path, found)) return env
  return { ...env, GOWORK: workspaceWith(worktree, found) ?? 'off' }
}

/** The folders of the workspace that a checkout is built in. */
export function goWorkspaceFolders(checkout: string): readonly string[] {
  const file = findAbove(checkout, WORKSPACE)
  if (file === undefined) return []
  const words = readFileSync(file, 'utf8').match(WORD) ?? []
  const folders = words.map((word) => folderOf(word, file)).filter((folder) => folder !== undefined)
  return folders.some((folder) => inside(checkout, folder)) ? folders : []
}

/** Nothing when the workspace has no module of the worktree. */
function workspaceWith(worktree: TaskWorktree, file: string): string | undefined {
  const { path, checkout } = worktree
  let isPart = false
  const lines = readFileSync(file, 'utf8')
    .split('\n')
    .flatMap((line) => {
      let isGone = false
      const changed = line.replaceAll(WORD, (word) => {
        const folder = folderOf(word, file)
        if (folder === undefined) return word
        const there = resolve(path, relative(checkout, folder))
        const isOwn = inside(checkout, folder)
        if (isOwn) isPart = true
        isGone ||= isOwn && !existsSync(there)
        return JSON.stringify(isOwn || existsSync(there) ? there : folder)
      })
      return isGone ? [] : [changed]
    })
  return isPart ? keepWorkspace(worktree, lines.join('\n'), `${file}.sum`) : undefined
}

/** Outside of the worktree, or it would become part of the task. */
function keepWorkspace({ path, checkout }: TaskWorktree, text: string, sums: string): string {
  const folder = join(checkout, '.kivo/.go-workspaces')
  const file = join(folder, `${basename(path)}.work`)
  if (readIfExists(file) === text) return file
  mkdirSync(folder, { recursive: true })
  for (const name of readdirSync(folder)) {
    if (!existsSync(join(dirname(path), name.replace(/\.work.*$/, '')))) rmSync(join(folder, name), { force: true })
  }
  if (existsSync(sums)) copyFileSync(sums, `${file}.sum`)
  replaceText(file, text)
  return file
}

export function findAbove(folder: string, name: string): string | undefined {
  const path = join(folder, name)
  if (existsSync(path)) return path
  return folder === dirname(folder) ? undefined : findAbove(dirname(folder), name)
}
