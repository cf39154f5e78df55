import { mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { BROWSER_TOOLS_OUTPUT_DIR_ENV } from '../../../shared/browserTools.ts'
import { isProgram } from '../../agentGuard/script.ts'
import { makeSocketTemp, removePrivateTemp } from '../../base/privateTemp.ts'
import { shellWord } from '../../base/shellQuote.ts'

/** Where the browser tools of one attempt leave what they make. */
interface BrowserRunDir {
  /** For pictures. */
  readonly outputDir: string
  /** For the temporary files of the server and its browser. */
  readonly temporaryDir: string
  /** A path in that folder, which the agent may read. There is no such file. */
  readonly readableAnchor: string
  /** For every way out. May be called more than once. */
  readonly cleanup: () => void
}

/** The browser opens a socket among its temporary files, and doesn't start when the path of that is too long. */
const LONGEST_TEMPORARY = 107 - '/org.chromium.Chromium.123456/SingletonSocket'.length

export function createBrowserRunDir(): BrowserRunDir {
  const folder = makeSocketTemp('browser')
  const outputDir = join(folder, 'output')
  mkdirSync(outputDir, { mode: 0o700 })
  return {
    outputDir,
    temporaryDir: Buffer.byteLength(folder) <= LONGEST_TEMPORARY ? folder : tmpdir(),
    readableAnchor: join(outputDir, 'screenshot.png'),
    cleanup: () => removePrivateTemp(folder),
  }
}

/** The server's program. The build puts it beside the core; there is none when the core runs from its sources. */
export function browserToolsScript(): string | null {
  const path = fileURLToPath(new URL('toolServers/browser.js', import.meta.url))
  return isProgram(path) ? path : null
}

/** For agents that have the server. */
export function browserMcpInstructions(outputDir: string, omitImages: boolean): string {
  return [
    'Browser verification: the `kivo_browser` MCP server is available (`browser_navigate`, `browser_resize`, `browser_take_screenshot`, `browser_snapshot`, `browser_close`).',
    omitImages
      ? `Image responses are disabled for this text-only model: inspect layout via \`browser_snapshot\` / DOM checks; if saving screenshots with \`browser_take_screenshot\`, save inside \`${outputDir}\` (text path only). call \`browser_close\` when done.`
      : `Use it to open localhost URLs, resize the viewport (e.g. width=360, height=800 and width=1280, height=800), and capture/inspect screenshots. Omit \`filename\` in \`browser_take_screenshot\` (or save inside \`${outputDir}\`) so artifacts stay outside the repository; call \`browser_close\` when done.`,
  ].join('\n')
}

/** For agents that can only run commands. */
export function browserCliInstructions(outputDir: string, script: string): string {
  const program = [
    `${BROWSER_TOOLS_OUTPUT_DIR_ENV}=${shellWord(outputDir)}`,
    shellWord(process.execPath),
    shellWord(script),
  ]
  return [
    'Browser verification (Automation CLI fallback; no MCP server is attached):',
    `Run \`${program.join(' ')} screenshot --url <url> --viewport 1280x800\` (pass \`--viewport 360x800\` or \`--viewport 1280x800\`, and optional \`--out <name.png>\`).`,
    `Screenshots save inside \`${outputDir}\` (outside the repository); inspect the saved PNG path printed in the JSON output.`,
  ].join('\n')
}
