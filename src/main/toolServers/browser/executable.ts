/*
 * Finds a program that can serve as the browser and installs one when there is none. The search
 * goes from the environment's choice to the registry's names to fixed paths, and a choice shuts
 * out the rest. Both ways of installing share `install`, which picks the target and checks the
 * outcome: `ensureBrowser` holds the lock and runs this same script as a child, while
 * `installBrowser` does the work in this process. An installation that fails ends in the error
 * built by `unavailable`, which tells the user the ways out.
 */
import { BROWSER_TOOLS_EXECUTABLE_ENV, browserProgram } from '../../../shared/browserTools.ts'
import { isProgram } from '../../base/findProgram.ts'
import { outputTail } from '../../base/outputTail.ts'
import { startProcess } from '../../base/processes.ts'
import type { Automation, KnownBrowser } from './automation.ts'
import { withInstallLock } from './installLock.ts'

export interface BrowserExecutable {
  readonly executablePath: string
  /**
   * Where the program was found. The screenshot command passes it on as `browserSource`.
   */
  readonly source: 'env' | 'automation-headless-shell' | 'automation-chromium' | 'system'
  /**
   * The name of the environment variable, the registry's name or the key in `FIXED_PLACES`,
   * depending on the source.
   */
  readonly label: string
}

const HEADLESS_SHELL = 'chromium-headless-shell'

/**
 * Eight names in the order of the search: `chrome`, `chrome-beta`, `chrome-dev`, `chrome-canary`,
 * then the same four for `msedge`.
 */
const CHANNELS = ['chrome', 'msedge'].flatMap((name) => ['', '-beta', '-dev', '-canary'].map((kind) => name + kind))

/** Looked at last. */
const FIXED_PLACES: Partial<Readonly<Record<NodeJS.Platform, Readonly<Record<string, string>>>>> = {
  darwin: { 'chromium-app': '/Applications/Chromium.app/Contents/MacOS/Chromium' },
  linux: {
    chromium: '/usr/bin/chromium',
    'chromium-browser': '/usr/bin/chromium-browser',
    'google-chrome': '/usr/bin/google-chrome',
    'snap-chromium': '/snap/bin/chromium',
  },
}

/**
 * How much of the child's output is kept for an error message. All of it still goes to standard
 * error.
 */
const INSTALL_OUTPUT = 4000

/** Looks at files only: quick, and starts nothing. */
export function findInstalledBrowser({ registry }: Pick<Automation, 'registry'>): BrowserExecutable | undefined {
  // A choice that can't be run gives undefined instead of the next candidate, so a wrong setting
  // doesn't silently lead to another browser.
  const chosen = chosenBrowser()
  if (chosen !== undefined) {
    return isProgram(chosen)
      ? { executablePath: chosen, source: 'env', label: BROWSER_TOOLS_EXECUTABLE_ENV }
      : undefined
  }
  const known = [HEADLESS_SHELL, 'chromium', ...CHANNELS].map((name) => ({
    label: name,
    source: sourceOf(name),
    executablePath: registry.findExecutable(name)?.executablePath() ?? '',
  }))
  // A platform without an entry, such as win32, adds nothing here and has only the registry's
  // names.
  const fixed = Object.entries(FIXED_PLACES[process.platform] ?? {}).map(
    ([label, executablePath]) => ({ label, source: 'system', executablePath }) as const,
  )
  return [...known, ...fixed].find(({ executablePath }) => isProgram(executablePath))
}

/** Installs a browser when none is found: through a process of its own, whose output can't reach ours. */
export async function ensureBrowser(automation: Automation, scriptPath: string): Promise<BrowserExecutable> {
  const found = findInstalledBrowser(automation)
  if (found) return found
  // Must come before the installation: a broken choice would still shut out the browser just
  // installed.
  requireFreeChoice(scriptPath)
  return withInstallLock(automation.browsersFolder, async () => {
    // Another agent may have installed one meanwhile.
    const installed = findInstalledBrowser(automation)
    if (installed) return installed
    return install(automation, scriptPath, () => installInChild(scriptPath))
  })
}

/** Installs the newest browser in this process. `locked`: whoever started us holds the lock. */
export async function installBrowser(
  automation: Automation,
  scriptPath: string,
  locked: boolean,
): Promise<BrowserExecutable> {
  // Without a choice this goes on to install even where `ensureBrowser` would be content with a
  // browser that is there. With one, it returns that program or throws.
  if (chosenBrowser() !== undefined) {
    const chosen = findInstalledBrowser(automation)
    if (chosen) return chosen
    requireFreeChoice(scriptPath)
  }
  const work = (): Promise<BrowserExecutable> =>
    install(automation, scriptPath, (target) => installHere(automation, target))
  return locked ? work() : withInstallLock(automation.browsersFolder, work)
}

async function install(
  { registry }: Automation,
  scriptPath: string,
  run: (target: KnownBrowser) => Promise<void>,
): Promise<BrowserExecutable> {
  // The full browser is the target only when the registry has no headless shell, not when
  // installing the shell fails.
  const target = registry.findExecutable(HEADLESS_SHELL) ?? registry.findExecutable('chromium')
  if (!target) {
    const cause = `Automation registry has no ${HEADLESS_SHELL} or chromium descriptor for this platform`
    throw unavailable(cause, scriptPath)
  }
  const { name, revision = 'bundled' } = target
  try {
    await run(target)
  } catch (error) {
    const cause = `no supported Chrome/Chromium was found and installing Automation ${name} (${revision}) failed`
    throw unavailable(`${cause} (${(error as Error).message})`, scriptPath)
  }
  // A run without an error isn't proof enough: the file must be there and be a program before
  // anyone is told to launch it.
  const executablePath = target.executablePath()
  if (executablePath === undefined || !isProgram(executablePath)) {
    const place = executablePath ?? '(unknown)'
    const cause = `Automation ${name} installation finished without a usable executable at ${place}`
    throw unavailable(cause, scriptPath)
  }
  return { executablePath, source: sourceOf(name), label: name }
}

async function installHere({ registry }: Automation, target: KnownBrowser): Promise<void> {
  await withStdoutRedirectedToStderr(async () => {
    // Other programs of the user may need the older browsers in the same folder.
    await registry.install([target], { gc: false })
    // The check for host libraries comes after the download, so it can fail the installation with
    // the browser already on disk.
    if (process.platform !== 'linux') return
    await registry.validateHostRequirementsForExecutablesIfNeeded([target], 'javascript').catch((error: unknown) => {
      throw new Error(`missing Linux host dependencies: ${(error as Error).message}`)
    })
  })
}

async function installInChild(scriptPath: string): Promise<void> {
  let output = ''
  const copy = (chunk: Buffer): void => {
    process.stderr.write(chunk)
    output = outputTail(output + chunk.toString(), INSTALL_OUTPUT)
  }
  // `--locked` because this process holds the lock: a child that waited for it would wait for its
  // parent, which waits for the child.
  const child = startProcess(process.execPath, [scriptPath, 'install-browser', '--locked'], {
    env: { ...process.env, PLAYWRIGHT_SKIP_BROWSER_GC: '1' },
    onStdout: copy,
    onStderr: copy,
  })
  // With a listener in place Node no longer ends on these signals. They go to the child instead,
  // and its end then decides what happens here.
  const stop = (): void => child.signal('SIGTERM')
  process.once('SIGTERM', stop).once('SIGINT', stop)
  const { code, signal, failure } = await child.end
  process.off('SIGTERM', stop).off('SIGINT', stop)
  if (failure) throw failure
  if (code === 0) return
  // The last four lines become one: five lines a to e give "b | c | d | e". A silent child is
  // described by its signal or exit code.
  const lastLines = output.trim().split('\n').slice(-4).join(' | ')
  throw new Error(lastLines || `install-browser exited with ${signal ?? code}`)
}

/** The installer speaks on standard output, which belongs to our answers. */
async function withStdoutRedirectedToStderr(work: () => Promise<void>): Promise<void> {
  const { exitCode, stdout } = process
  // The swap holds for the whole process, so anything else written to standard output meanwhile is
  // redirected, too. The exit code is put back as well, whatever the work has set.
  const write = stdout.write.bind(stdout)
  stdout.write = process.stderr.write.bind(process.stderr)
  try {
    await work()
  } finally {
    stdout.write = write
    process.exitCode = exitCode
  }
}

function chosenBrowser(): string | undefined {
  const chosen = process.env[BROWSER_TOOLS_EXECUTABLE_ENV]?.trim()
  return chosen ? browserProgram(chosen) : undefined
}

/**
 * Doesn't look at the file itself: it throws whenever a choice is set, so callers must have tried
 * that choice first.
 */
function requireFreeChoice(scriptPath: string): void {
  const chosen = chosenBrowser()
  if (chosen === undefined) return
  const cause = `${BROWSER_TOOLS_EXECUTABLE_ENV} points to a missing or non-executable file (${chosen})`
  throw unavailable(cause, scriptPath)
}

/**
 * Returns the error for the caller to throw. The paths in the command are quoted since they may
 * contain spaces.
 */
function unavailable(cause: string, scriptPath: string): Error {
  const command = `"${process.execPath}" "${scriptPath}" install-browser`
  return new Error(
    `Headless browser unavailable: ${cause}. Fix: install Google Chrome or Chromium, run \`${command}\` (with network access), or set \`${BROWSER_TOOLS_EXECUTABLE_ENV}\` to a valid Chrome/Chromium executable.`,
  )
}

/**
 * Names other than the package's own two count as installed on the system: `msedge-beta` gives
 * `system`.
 */
function sourceOf(name: string): BrowserExecutable['source'] {
  if (name === HEADLESS_SHELL) return 'automation-headless-shell'
  return name === 'chromium' ? 'automation-chromium' : 'system'
}
