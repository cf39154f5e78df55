import { closeSync, mkdirSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { startProcess } from '../base/processes.ts'
import { filtersOf } from '../git/filters.ts'
import { GitError, gitEnvironment, gitWithoutHooks, resolveGitDir, splitNul } from '../git/run.ts'
import { AS_STORED } from './rawFiles.ts'
import { CheckpointError } from './types.ts'

/** One entry of a captured tree. */
export interface TreeEntry {
  readonly mode: string
  readonly type: string
  readonly oid: string
}

/** "<mode> <type> <id>", a tab and the path. */
export function parseLsTreeZ(output: string): ReadonlyMap<string, TreeEntry> {
  return new Map(
    splitNul(output).flatMap((record) => {
      const tab = record.indexOf('\t')
      const [mode, type, oid] = record.slice(0, tab).split(' ')
      return mode && type && oid && tab < record.length - 1 ? [[record.slice(tab + 1), { mode, type, oid }]] : []
    }),
  )
}

/**
 * Writes files of a captured tree into an empty private folder, byte for byte as they were captured. Answers where each
 * one lies; of a link the file holds the target.
 */
export async function extractFiles(
  repo: string,
  tree: string,
  wanted: ReadonlyMap<string, TreeEntry>,
  folder: string,
): Promise<ReadonlyMap<string, string>> {
  const env = { GIT_INDEX_FILE: join(folder, 'index') }
  await gitWithoutHooks(repo, [...AS_STORED, 'read-tree', tree], { env })
  const files = [...wanted].filter(([, { mode }]) => mode !== '120000').map(([path]) => path)
  const filtered = await filtersOf(repo, files, env)

  // Git takes its rules from the captured tree when it finds none in the checkout, so it gets an empty one.
  const checkout = join(folder, 'filtered')
  mkdirSync(checkout)
  if (filtered.size > 0) {
    await gitWithoutHooks(checkout, [...AS_STORED, 'checkout-index', '-z', '--stdin'], {
      env: { ...env, GIT_DIR: resolveGitDir(repo), GIT_WORK_TREE: checkout },
      input: [...filtered.keys()].join('\0'),
    })
  }
  const raw = new Set([...wanted].filter(([path]) => !filtered.has(path)).map(([, { oid }]) => oid))
  await writeBlobs(repo, [...raw], folder)
  return new Map(
    [...wanted].map(([path, { oid }]) => [path, filtered.has(path) ? join(checkout, path) : join(folder, oid)]),
  )
}

/** Has one git process print all blobs, each into a file named by its id. None has to fit into memory. */
async function writeBlobs(repo: string, oids: readonly string[], folder: string): Promise<void> {
  if (oids.length === 0) return
  const expected = oids.values()
  let header = Buffer.alloc(0)
  let file: number | undefined
  /** Bytes of the blob that are still to come, with the line break after it. */
  let left = 0
  let failure: Error | undefined
  const complain = (text: string): never => {
    throw new CheckpointError(text)
  }

  const take = (chunk: Buffer): void => {
    for (let rest = chunk; rest.length > 0;) {
      if (file === undefined) {
        const end = rest.indexOf(0x0a)
        header = Buffer.concat([header, end === -1 ? rest : rest.subarray(0, end)])
        if (end === -1) return
        rest = rest.subarray(end + 1)
        const oid = expected.next().value ?? complain('Unexpected output reading git blobs')
        const [, type, size] = header.toString().split(' ')
        header = Buffer.alloc(0)
        if (type === 'missing' || size === undefined) complain(`Checkpoint git blob ${oid} is missing`)
        left = Number(size) + 1
        if (!Number.isSafeInteger(left)) complain(`Corrupted git blob header for ${oid}`)
        file = openSync(join(folder, oid), 'wx', 0o600)
      }
      const part = rest.subarray(0, left)
      writeWhole(file, part.length === left ? part.subarray(0, -1) : part)
      left -= part.length
      rest = rest.subarray(part.length)
      if (left > 0) return
      closeSync(file)
      file = undefined
    }
  }
  const running = startProcess('git', ['cat-file', '--batch'], {
    cwd: repo,
    env: gitEnvironment(repo),
    stdin: `${oids.join('\n')}\n`,
    onStdout: (chunk) => {
      if (failure) return
      try {
        take(chunk)
      } catch (error) {
        failure = error as Error
        running.stop()
      }
    },
  })
  const { code } = await running.end
  if (file !== undefined) closeSync(file)
  if (failure) throw failure
  if (code !== 0) throw new GitError(`git cat-file --batch failed in ${repo} (${code})`)
  const { value: unread } = expected.next()
  if (unread !== undefined || file !== undefined) complain(`Unexpected EOF reading git blob ${unread ?? 'content'}`)
}

function writeWhole(file: number, bytes: Buffer): void {
  for (let done = 0; done < bytes.length;) done += writeSync(file, bytes, done)
}
