/**
 * Loaded into every Node process of a check. It turns each start of the sandbox tool, also by its absolute path, into one
 * of our stand-in. What it can't turn reaches the tool itself, which refuses to work inside a sandbox.
 */
import { realpathSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { BROKER_FILES, REAL_SANDBOX_EXEC, STRIP_TOKEN_ENV, TOKEN_ENV } from './protocol.ts'

interface StartOptions {
  readonly file?: unknown
  readonly args?: readonly string[]
  readonly cwd?: string | null
  /** "name=value" */
  readonly envPairs?: readonly string[]
}

type Start = (this: unknown, options: StartOptions, ...rest: readonly unknown[]) => unknown

/** All ways of starting a process end in one of these two. */
interface Bindings {
  process_wrap: { readonly Process: { readonly prototype: { spawn: Start } } }
  spawn_sync: { spawn: Start }
}

const inheritedToken = process.env[TOKEN_ENV]

intercept(() => binding('process_wrap').Process.prototype)
intercept(() => binding('spawn_sync'))

function intercept(find: () => { spawn: Start }): void {
  try {
    const owner = find()
    const { spawn } = owner
    owner.spawn = function (options, ...rest) {
      return spawn.call(this, redirect(options), ...rest)
    }
  } catch {
    // This Node has no such place, or keeps it closed.
  }
}

function binding<Name extends keyof Bindings>(name: Name): Bindings[Name] {
  const { noDeprecation = false } = process
  // The project has not asked for it, so it should not be warned.
  process.noDeprecation = true
  try {
    return (process as unknown as { binding: (name: Name) => Bindings[Name] }).binding(name)
  } finally {
    process.noDeprecation = noDeprecation
  }
}

function redirect(options: StartOptions): StartOptions {
  const { file, args = [], envPairs } = options
  if (typeof file !== 'string' || !isSandboxTool(file, options.cwd ?? '.')) return options
  const [name = file, ...rest] = args
  const shim = join(__dirname, BROKER_FILES.shim)
  const lacksToken = inheritedToken && envPairs && !envPairs.some((pair) => pair.startsWith(`${TOKEN_ENV}=`))
  return {
    ...options,
    file: process.execPath,
    args: [process.execPath, shim, name, ...rest],
    ...(lacksToken ? { envPairs: [...envPairs, `${TOKEN_ENV}=${inheritedToken}`, `${STRIP_TOKEN_ENV}=1`] } : {}),
  }
}

function isSandboxTool(file: string, cwd: string): boolean {
  const name = basename(REAL_SANDBOX_EXEC)
  if (file === REAL_SANDBOX_EXEC || file === name) return true
  if (!file.includes('/') || basename(file) !== name) return false
  try {
    return realpathSync(resolve(cwd, file)) === REAL_SANDBOX_EXEC
  } catch {
    return false
  }
}
