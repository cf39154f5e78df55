/**
 * The browser tools server: a program that a worker starts beside itself to look at the pages it changes. The tools are
 * those of the browser automation package; we find it a browser and keep what it writes out of the repository. With the
 * argument "screenshot" it takes one picture, for agents that can't be given a server.
 */
import { rmSync } from 'node:fs'
import { forgetRelativeFolders } from '../../base/env.ts'
import { BROWSER_TOOLS_SERVER } from '../../mcp/builtIn.ts'
import { stayInGroup } from '../../base/processes.ts'
import { type Automation, loadAutomation } from './automation.ts'
import { ensureBrowser, findInstalledBrowser, installBrowser } from './executable.ts'
import { outputFolder } from './outputFolder.ts'
import { takeScreenshot } from './screenshot.ts'
import { DEFAULT_VIEWPORT } from './screenshotArgs.ts'

async function serve(automation: Automation, args: readonly string[], scriptPath: string): Promise<void> {
  const { folder, isOurs } = outputFolder('mcp')
  if (isOurs) process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
  leaveOutUnsafeTools(automation)
  installWhenNeeded(automation, scriptPath)

  const isGiven = (name: string): boolean => args.some((arg) => arg === name || arg.startsWith(`${name}=`))
  const executable = findInstalledBrowser(automation)?.executablePath
  const { width, height } = DEFAULT_VIEWPORT
  const defaults = [
    '--browser',
    'chromium',
    '--headless',
    '--isolated',
    `--viewport-size=${width}x${height}`,
    ...(isGiven('--output-dir') ? [] : ['--output-dir', folder]),
    ...(executable === undefined || isGiven('--executable-path') ? [] : ['--executable-path', executable]),
  ]
  const program = automation.program.name('kivo-browser').version(`Version ${automation.version}`)
  automation.addServer(program)
  await program.parseAsync([process.execPath, 'kivo-browser', ...defaults, ...args])
}

/** This one runs code in our process, outside the sandbox that holds the agent's own commands. */
function leaveOutUnsafeTools({ tools }: Automation): void {
  const index = tools.findIndex(({ schema }) => schema.name === 'browser_run_code_unsafe')
  if (index !== -1) tools.splice(index, 1)
}

/** A download would keep the agent waiting at the start: it happens when the first page is opened. */
function installWhenNeeded(automation: Automation, scriptPath: string): void {
  const { chromium } = automation
  const launch = chromium.launch.bind(chromium)
  let pending: Promise<string> | undefined
  const resolveBrowser = (): Promise<string> =>
    (pending ??= ensureBrowser(automation, scriptPath).then(
      ({ executablePath }) => executablePath,
      (error: unknown) => {
        pending = undefined
        throw error
      },
    ))
  chromium.launch = async (options) =>
    launch({ ...options, channel: undefined, executablePath: options.executablePath ?? (await resolveBrowser()) })
}

async function main([mode, ...args]: readonly string[], scriptPath: string): Promise<void> {
  const load = (): Automation => loadAutomation(scriptPath)
  if (mode === 'screenshot') return print(await takeScreenshot(args, load, scriptPath))
  if (mode === 'install-browser') {
    return print({ ok: true, ...(await installBrowser(load(), scriptPath, args.includes('--locked'))) })
  }
  return serve(load(), mode === undefined ? [] : [mode, ...args], scriptPath)
}

function print(result: object): void {
  process.stdout.write(`${JSON.stringify(result)}\n`)
}

forgetRelativeFolders(process.env)
stayInGroup()
main(process.argv.slice(2), process.argv[1]!).catch((error: unknown) => {
  process.stderr.write(`${BROWSER_TOOLS_SERVER}: ${(error as Error).message}\n`)
  process.exitCode = 1
})
