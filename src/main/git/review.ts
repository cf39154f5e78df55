import { open } from 'node:fs/promises'
import { StringDecoder } from 'node:string_decoder'
import { type ProcessOptions, startProcess } from '../base/processes.ts'
import { processTurn } from '../base/processTurns.ts'
import { GitError, gitEnvironment, headCommit, READ_ONLY_ENV } from './run.ts'
import { taskBase } from './taskBase.ts'

// Readers for reviews, whose patches may be larger than memory should hold. A tool server beside an agent uses them too.

/** An unchanging pair of commits, by their full ids. */
export interface ReviewRange {
  readonly baseCommit: string
  readonly headCommit: string
}

type BoundedOutput =
  { readonly exceeds: false; readonly output: string } | { readonly exceeds: true; readonly totalChars: number }

/** SHA-1 or SHA-256. */
const REVIEW_COMMIT_RE = /^[0-9a-f]{40,64}$/

export async function reviewGit(cwd: string, args: readonly string[]): Promise<string> {
  let output = ''
  await read(cwd, args, (text) => (output += text))
  return output
}

/** Output longer than the limit is counted and not kept. Git still runs to its end, so that a failure shows. */
export async function reviewGitUpTo(cwd: string, args: readonly string[], maxChars: number): Promise<BoundedOutput> {
  let output = ''
  let totalChars = 0
  await read(cwd, args, (text) => {
    totalChars += text.length
    output = totalChars > maxChars ? '' : output + text
  })
  return totalChars > maxChars ? { exceeds: true, totalChars } : { exceeds: false, output }
}

/** Git writes into the file by itself; nothing passes through here. */
export async function reviewGitToFile(
  cwd: string,
  args: readonly string[],
  filePath: string,
  flags = 'a',
): Promise<void> {
  const file = await open(filePath, flags, 0o600)
  try {
    await run(cwd, args, { stdoutFile: file.fd })
  } finally {
    await file.close()
  }
}

/** From where the task's own work begins up to its last commit. `known` is an earlier answer. */
export async function reviewRange(repo: string, cwd: string, known?: ReviewRange): Promise<ReviewRange> {
  const [head, mainHead] = await Promise.all([headCommit(cwd), headCommit(repo)])
  // Main has not moved since: where a branch left it stays the same for as long as both ends do.
  if (known?.headCommit === head && known.baseCommit === mainHead) return known
  const { commit: baseCommit } = await taskBase(repo, cwd)
  if (!REVIEW_COMMIT_RE.test(head) || !REVIEW_COMMIT_RE.test(baseCommit)) {
    throw new GitError(`Could not resolve immutable review commits in ${cwd}`)
  }
  return { baseCommit, headCommit: head }
}

async function read(cwd: string, args: readonly string[], onText: (text: string) => void): Promise<void> {
  const decoder = new StringDecoder('utf8')
  await run(cwd, args, { onStdout: (chunk) => onText(decoder.write(chunk)) })
  onText(decoder.end())
}

async function run(
  cwd: string,
  args: readonly string[],
  output: Pick<ProcessOptions, 'onStdout' | 'stdoutFile'>,
): Promise<void> {
  const stderr: Buffer[] = []
  await processTurn()
  const { end } = startProcess('git', ['--literal-pathspecs', '-c', 'core.quotePath=false', ...args], {
    ...output,
    cwd,
    env: { ...gitEnvironment(cwd), ...READ_ONLY_ENV },
    onStderr: (chunk) => void stderr.push(chunk),
  })
  const { code, signal, failure } = await end
  if (failure) throw failure
  if (code === 0) return
  const text = Buffer.concat(stderr).toString('utf8').trim()
  throw new GitError(`Read-only review Git failed (${code ?? signal}): ${text}`, '', text)
}
