import { basename, dirname } from 'node:path'
import { startProcess } from '../../base/processes.ts'

// The files of an agent's tools. Their paths are canonical.

export function notRegular(path: string): string {
  return `Not a regular file: ${path}`
}

/** Null when there is more than the limit. The size that the system tells is no measure: some files have none and no end. */
export async function readRegular(path: string, limit = Infinity): Promise<Buffer | null> {
  const bytes = await useFile(path, String(limit + 1))
  return bytes.length > limit ? null : bytes
}

/** Makes the folders that are missing on the way. */
export async function writeRegular(path: string, bytes: Buffer): Promise<void> {
  await useFile(path, String(bytes.length), bytes)
}

/**
 * Reads or writes a file by its bare name, from within its folder: a command that an agent has left running can put a link
 * in place of any folder on the way, at any moment. Opens it without waiting for anybody, as a pipe would.
 */
const PROGRAM = `
  const fs = require('node:fs')
  const { basename, dirname } = require('node:path')
  const { O_RDONLY, O_WRONLY, O_CREAT, O_NONBLOCK, O_NOFOLLOW } = fs.constants
  const [task, folder, name, size] = process.argv.slice(1)
  // Disks of macOS may spell a new name in their own way.
  const spelled = (path) => path.normalize('NFC')

  function enter(place) {
    process.chdir(place)
    if (spelled(process.cwd()) !== spelled(place)) throw new Error('Not where it was a moment ago: ' + place)
  }
  function make(place) {
    if (!fs.existsSync(place)) {
      make(dirname(place))
      fs.mkdirSync(basename(place), { recursive: true })
    }
    enter(place)
  }
  function open(flags) {
    const file = fs.openSync(name, flags | O_NONBLOCK | O_NOFOLLOW)
    if (!fs.fstatSync(file).isFile()) throw new Error('Not a regular file: ' + name)
    return file
  }
  function read(limit) {
    enter(folder)
    const file = open(O_RDONLY)
    for (let left = limit; left > 0; ) {
      const piece = Buffer.alloc(Math.min(left, 262144))
      const count = fs.readSync(file, piece)
      if (count === 0) return
      process.stdout.write(piece.subarray(0, count))
      left -= count
    }
  }
  function write(length) {
    const bytes = fs.readFileSync(0)
    // Whoever wanted it written is no more.
    if (bytes.length !== length) process.exit(1)
    // When the application quits, what has begun is finished: half a file would be worse than the old one.
    process.on('SIGTERM', () => undefined)
    make(folder)
    const file = open(O_WRONLY | O_CREAT)
    fs.ftruncateSync(file)
    fs.writeFileSync(file, bytes)
  }

  try {
    ;({ read, write })[task](Number(size))
  } catch (error) {
    process.stderr.write(error.message)
    process.exitCode = 1
  }`

async function useFile(path: string, size: string, stdin?: Buffer): Promise<Buffer> {
  const output: Buffer[] = []
  const errors: Buffer[] = []
  const task = stdin === undefined ? 'read' : 'write'
  const args = ['-e', PROGRAM, '--', task, dirname(path), basename(path), size]
  const { code, signal, failure } = await startProcess(process.execPath, args, {
    ...(stdin === undefined ? {} : { stdin }),
    onStdout: (chunk) => output.push(chunk),
    onStderr: (chunk) => errors.push(chunk),
  }).end
  if (code === 0) return Buffer.concat(output)
  throw failure ?? new Error(Buffer.concat(errors).toString() || `The file was not opened: ${path} (${signal ?? code})`)
}
