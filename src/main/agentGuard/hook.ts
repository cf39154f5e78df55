/**
 * The guard hook: a program that an agent program starts before every tool call of a guarded run. It is told of the call on
 * its input and denies it with one line of output. It must start quickly, so it loads nothing but the guard's own rules.
 */
import { fstatSync } from 'node:fs'
import { runInNewContext } from 'node:vm'
import { forgetRelativeFolders } from '../base/env.ts'
import { GUARD_INPUT_LIMIT } from './context.ts'
import { refusal, runHook } from './hookAnswer.ts'

const INPUT_TIME_LIMIT = 4000
/** More than the checks give themselves, and less than any agent program waits before it lets the call run. */
const JUDGEMENT_TIME_LIMIT = 5000

forgetRelativeFolders(process.env)

const pieces: Buffer[] = []
let size = 0
let answered = false

function answer(output: string): void {
  if (answered) return
  answered = true
  clearTimeout(timer)
  process.stdin.destroy()
  // Node puts a device that swallows everything in place of an output that was closed.
  const isHeard = output === '' || process.stdout.isTTY || !fstatSync(1).isCharacterDevice()
  process.stdout.write(output, (error) => process.exit(error || !isHeard ? 2 : 0))
}

const refuse = (reason: string): void => answer(refusal(process.argv[2], reason))

const timer = setTimeout(() => refuse('Agent guard timed out'), INPUT_TIME_LIMIT)

// Agent programs take any other exit code than 2 for a hook that has nothing against the call: it is 2 until the answer
// has been written.
process.exitCode = 2
process.on('uncaughtException', () => {
  if (answered) process.exit(2)
  refuse('Agent guard failed')
})

process.stdin.on('data', (piece: Buffer) => {
  pieces.push(piece)
  size += piece.length
  if (size > GUARD_INPUT_LIMIT) refuse('Agent guard input limit exceeded')
})
process.stdin.on('error', () => refuse('Cannot read hook input'))
process.stdin.on('end', () => answer(judge(Buffer.concat(pieces).toString('utf8'))))

/** No timer fires while the checks run: this way they are ended wherever they are. */
function judge(input: string): string {
  try {
    const run = (): string => runHook(process.argv[2], input)
    return runInNewContext('run()', { run }, { timeout: JUDGEMENT_TIME_LIMIT }) as string
  } catch {
    return refusal(process.argv[2], 'Agent guard timed out')
  }
}
