import { mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BROWSER_TOOLS_OUTPUT_DIR_ENV } from '../../../shared/browserTools.ts'

/** The folder that the run was given for its pictures, or one of our own that has to go again. */
export function outputFolder(mode: 'mcp' | 'cli'): { readonly folder: string; readonly isOurs: boolean } {
  const given = process.env[BROWSER_TOOLS_OUTPUT_DIR_ENV]?.trim()
  const folder = given || join(tmpdir(), `kivo-browser-${mode}-${process.pid}-${Date.now()}`)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return { folder, isOurs: !given }
}
