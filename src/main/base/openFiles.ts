import { execFile } from 'node:child_process'
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { setImmediate as turn } from 'node:timers/promises'
import { promisify } from 'node:util'

const LSOF_OPTIONS = { timeout: 10_000, killSignal: 'SIGKILL', maxBuffer: 64 * 1024 * 1024 } as const
const WRITING = 0b11

/** Those of the files, by their real paths, that a program of this user has open to write into them. */
export async function openForWriting(files: ReadonlySet<string>): Promise<ReadonlySet<string>> {
  if (files.size === 0) return files
  const open = process.platform === 'linux' ? await findInProc(files) : await findByLsof()
  return new Set(open.filter((file) => files.has(file)))
}

async function findInProc(files: ReadonlySet<string>): Promise<readonly string[]> {
  const found: string[] = []
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    await turn()
    const place = `/proc/${pid}`
    for (const fd of unlessGone(() => readdirSync(`${place}/fd`)) ?? []) {
      const file = unlessGone(() => readlinkSync(`${place}/fd/${fd}`)) ?? ''
      if (files.has(file) && isWriting(unlessGone(() => readFileSync(`${place}/fdinfo/${fd}`, 'utf8'))))
        found.push(file)
    }
    // Files can be closed and still be written to, as a part of the memory that is shared with them.
    const memory = unlessGone(() => readFileSync(`${place}/maps`, 'utf8')) ?? ''
    found.push(...Array.from(memory.matchAll(/^\S+ .w.s [^/\n]*(\/.*)$/gm), ([, file]) => file!))
  }
  return found
}

/** Other users' processes can't be read, and any may end or close a file meanwhile. */
function unlessGone<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

function isWriting(info = ''): boolean {
  const [, flags = '0'] = /^flags:\s*(\d+)/m.exec(info) ?? []
  return (parseInt(flags, 8) & WRITING) !== 0
}

/** It fails as soon as it can't tell something of one process, and has told the rest all the same. */
async function findByLsof(): Promise<readonly string[]> {
  const args = ['-w', '-n', '-P', '-u', String(process.getuid!()), '-F', 'an']
  const run = promisify(execFile)('lsof', args, LSOF_OPTIONS)
  const { stdout } = await run.catch((error: unknown) => ({ stdout: '', ...(error as { readonly stdout?: string }) }))
  return filesInList(stdout)
}

/** Of each open file it prints lines for its number, the access ("r", "w" or "u" for both) and its path. */
function filesInList(list: string): readonly string[] {
  return Array.from(list.matchAll(/^a[wu]\nn(\/.*)$/gm), ([, file]) => file!)
}
