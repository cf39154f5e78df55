import { createRequire } from 'node:module'

// What we use of the browser automation package. Its own types leave these parts out, and they move between versions:
// the tests of this folder tell whether a new version still fits.

/** A browser that the package knows to find or to install. */
export interface KnownBrowser {
  readonly name: string
  readonly revision?: string
  readonly executablePath: () => string | undefined
}

interface BrowserRegistry {
  readonly findExecutable: (name: string) => KnownBrowser | undefined
  readonly install: (browsers: readonly KnownBrowser[], options: { readonly gc: boolean }) => Promise<void>
  readonly validateHostRequirementsForExecutablesIfNeeded: (
    browsers: readonly KnownBrowser[],
    language: string,
  ) => Promise<void>
}

interface LaunchOptions {
  readonly executablePath?: string
  readonly channel?: string | undefined
  readonly headless?: boolean
}

interface Page {
  readonly on: ((event: 'console', listener: (message: ConsoleMessage) => void) => void) &
    ((event: 'pageerror', listener: (error: Error) => void) => void)
  readonly goto: (url: string, options: { readonly waitUntil: 'load'; readonly timeout: number }) => Promise<unknown>
  readonly waitForSelector: (
    selector: string,
    options: { readonly state: 'attached'; readonly timeout: number },
  ) => Promise<unknown>
  readonly waitForTimeout: (ms: number) => Promise<void>
  readonly screenshot: (options: {
    readonly path: string
    readonly type: 'png'
    readonly fullPage: boolean
  }) => Promise<unknown>
  readonly evaluate: (script: string) => Promise<unknown>
  readonly url: () => string
  readonly title: () => Promise<string>
}

interface ConsoleMessage {
  readonly type: () => string
  readonly text: () => string
}

interface Browser {
  readonly newContext: (options: { readonly viewport: Viewport }) => Promise<{
    readonly newPage: () => Promise<Page>
  }>
  /** With all its pages. */
  readonly close: () => Promise<void>
}

export interface Viewport {
  readonly width: number
  readonly height: number
}

/** The parser of the package's command line. */
interface Program {
  readonly name: (name: string) => Program
  readonly version: (text: string) => Program
  readonly parseAsync: (argv: readonly string[]) => Promise<unknown>
}

export interface Automation {
  readonly version: string
  readonly registry: BrowserRegistry
  /** Where the package keeps the browsers that it has installed. */
  readonly browsersFolder: string
  /** Its own server starts the browser with this one, too. */
  readonly chromium: { launch: (options: LaunchOptions) => Promise<Browser> }
  /** The tools of its server. What is taken out here is not offered. */
  readonly tools: { readonly schema: { readonly name: string } }[]
  readonly program: Program
  readonly addServer: (program: Program) => void
}

interface CoreBundle {
  readonly registry: { readonly registry: BrowserRegistry; readonly registryDirectory: string }
  readonly inprocess: { readonly playwright: Pick<Automation, 'chromium'> }
  readonly tools: {
    readonly browserTools: Automation['tools']
    readonly decorateMCPCommand: (program: Program) => void
  }
}

/** Loads the package that lies nearest to the script: it stands beside the build, not in it. */
export function loadAutomation(scriptPath: string): Automation {
  const manifest = createRequire(scriptPath).resolve('@playwright/mcp/package.json')
  const load = createRequire(manifest)
  const { version = '0.0.0' } = load(manifest) as { readonly version?: string }
  const { registry, inprocess, tools } = load('playwright-core/lib/coreBundle') as CoreBundle
  const { program } = load('playwright-core/lib/utilsBundle') as { readonly program: Program }
  return {
    version,
    registry: registry.registry,
    browsersFolder: registry.registryDirectory,
    chromium: inprocess.playwright.chromium,
    tools: tools.browserTools,
    program,
    addServer: tools.decorateMCPCommand,
  }
}
