import { realpathSync } from 'node:fs'
import { isAbsolute, resolve } from 'node:path'
import { inside } from '../base/paths.ts'
import { readIfExists } from '../base/files.ts'

/** What a version file asks for. "unsupported" ends the search: the project wants something that can't be given. */
export type RubyWish =
  | { readonly kind: 'version'; readonly version: string; readonly gemset?: string }
  | { readonly kind: 'none' }
  | { readonly kind: 'unsupported' }

const NONE: RubyWish = { kind: 'none' }
const UNSUPPORTED: RubyWish = { kind: 'unsupported' }

const VERSION = /^\d+\.\d+(\.\d+)?(-[\w.-]+)?$/

/** Two or three numbers and maybe a tag; "3", "latest" and other engines are none. */
export function isRubyVersion(text: string): boolean {
  return VERSION.test(text)
}

export function isGemsetName(text: string): boolean {
  return /^[\w.-]+$/.test(text) && text !== '.' && text !== '..'
}

/** The first line that says anything. */
export function firstLine(text: string): string | undefined {
  return lines(text)
    .map(withoutComment)
    .find((line) => line !== '')
}

/** ".ruby-version": a version, with a gemset behind "@". */
export function parseRubyVersion(text: string): RubyWish {
  const line = firstLine(text)
  if (line === undefined) return NONE
  const at = line.indexOf('@')
  if (at < 0) return wishFor(line)
  const gemset = line.slice(at + 1)
  const wish = wishFor(line.slice(0, at))
  return wish.kind === 'version' && isGemsetName(gemset) ? { ...wish, gemset } : UNSUPPORTED
}

/** ".tool-versions": the first version on the line of ruby. */
export function parseToolVersions(text: string): RubyWish {
  const token = lines(text)
    .map((line) => /^ruby\s+(\S+)/.exec(withoutComment(line))?.[1])
    .find((found) => found !== undefined)
  return token === undefined ? NONE : wishFor(token)
}

/** "mise.toml": ruby in the section tools, or the version in the section tools.ruby. */
export function parseMiseToml(text: string): RubyWish {
  const rest = lines(text).map(withoutQuotedComment)
  let key: string | undefined
  while (rest.length > 0) {
    const line = rest.shift()!
    const header = /^\[([^\]]+)\]$/.exec(line)?.[1]?.trim()
    if (header !== undefined || isTomlHeader(line)) {
      key = header === 'tools' ? 'ruby' : header === 'tools.ruby' ? 'version' : undefined
      continue
    }
    const [, , name, start] = /^(["']?)(\w+)\1\s*=\s*(.*)$/.exec(line) ?? []
    if (key === undefined || name !== key || start === undefined) continue
    let value = start.trim()
    while (isOpen(value) && rest.length > 0 && !isTomlHeader(rest[0]!)) value = `${value} ${rest.shift()!}`.trim()
    const version = isOpen(value) ? undefined : tomlVersion(value)
    return version === undefined ? UNSUPPORTED : wishFor(version)
  }
  return NONE
}

interface GemfileWish {
  readonly wish: RubyWish
  /** Further files that decided it. */
  readonly watched: readonly string[]
}

/** "Gemfile": a version written out, or the file that holds it. Requirements with operators ask for nothing. */
export function parseGemfile(text: string, folder: string): GemfileWish {
  const args = lines(text)
    .map((line) => /^ruby(?=[\s(])\s*\(?(.*)$/.exec(withoutQuotedComment(line))?.[1]?.trim())
    .find((found) => found !== undefined)
  const nothing = { wish: NONE, watched: [] }
  if (args === undefined) return nothing
  const engine = /(?:^|,)\s*(?:engine\s*:|:engine\s*=>)\s*(?:"([^"]*)"|'([^']*)'|:(\w+))/.exec(args)
  if (engine && (engine[1] ?? engine[2] ?? engine[3]) !== 'ruby') return { wish: UNSUPPORTED, watched: [] }
  const file = /^(?:file\s*:|:file\s*=>)\s*(["'])(.*?)\1\s*(?:[,)]|$)/.exec(args)?.[2]
  if (file !== undefined) return referencedVersion(file, folder)
  const version = normalizeVersion(/^(["'])(.*?)\1\s*(?:[,)]|$)/.exec(args)?.[2] ?? '')
  return version === undefined ? nothing : { wish: { kind: 'version', version }, watched: [] }
}

function referencedVersion(file: string, folder: string): GemfileWish {
  const nothing = { wish: NONE, watched: [] }
  if (file.trim() === '' || isAbsolute(file) || file.includes('\0')) return nothing
  const target = resolve(folder, file)
  if (target === resolve(folder) || !inside(folder, target)) return nothing
  const watched = [target]
  try {
    const [root, real] = [realpathSync.native(folder), realpathSync.native(target)]
    if (real === root || !inside(root, real)) return nothing
  } catch {
    return { wish: NONE, watched }
  }
  const text = readIfExists(target)
  if (text === null) return { wish: NONE, watched }
  const wish = parseRubyVersion(text)
  return { wish: wish.kind === 'version' ? { kind: 'version', version: wish.version } : wish, watched }
}

/** The files that can ask for a Ruby, in the order in which they count. */
export const VERSION_FILES = ['.ruby-version', '.tool-versions', 'mise.toml', '.mise.toml', 'Gemfile'] as const

export type VersionFile = (typeof VERSION_FILES)[number]

export function parseVersionFile(file: VersionFile, text: string, folder: string): GemfileWish {
  switch (file) {
    case '.ruby-version':
      return { wish: parseRubyVersion(text), watched: [] }
    case '.tool-versions':
      return { wish: parseToolVersions(text), watched: [] }
    case 'mise.toml':
    case '.mise.toml':
      return { wish: parseMiseToml(text), watched: [] }
    case 'Gemfile':
      return parseGemfile(text, folder)
  }
}

function wishFor(text: string): RubyWish {
  const version = normalizeVersion(text)
  return version === undefined ? UNSUPPORTED : { kind: 'version', version }
}

function normalizeVersion(text: string): string | undefined {
  const version = text.trim().replace(/^ruby-/, '')
  return isRubyVersion(version) ? version : undefined
}

function lines(text: string): string[] {
  return text.split(/\r?\n/)
}

function withoutComment(line: string): string {
  return (line.split('#')[0] ?? '').trim()
}

/** A "#" inside quotes belongs to the text. */
function withoutQuotedComment(line: string): string {
  const [kept = ''] = /^(?:[^"'#]|"(?:[^"\\]|\\.)*"?|'[^']*'?)*/.exec(line) ?? []
  return kept.trim()
}

function isTomlHeader(line: string): boolean {
  return /^(\[\[[^\]]+\]\]|\[[^\]]+\])$/.test(line)
}

/** Whether a TOML value goes on in the next line. */
function isOpen(value: string): boolean {
  let quote = ''
  let brackets = 0
  let braces = 0
  for (let index = 0; index < value.length; index++) {
    const char = value.charAt(index)
    if (quote !== '') {
      if (char === '\\' && quote === '"') index++
      else if (char === quote) quote = ''
    } else if (char === '"' || char === "'") quote = char
    else if (char === '[') brackets++
    else if (char === ']') brackets = Math.max(0, brackets - 1)
    else if (char === '{') braces++
    else if (char === '}') braces = Math.max(0, braces - 1)
  }
  return quote !== '' || brackets > 0 || braces > 0
}

/** The text itself, the first of a list, or the version of a table. */
function tomlVersion(value: string): string | undefined {
  const text = /^(["'])(.+)\1$/.exec(value)?.[2]
  if (text !== undefined && !value.startsWith('[') && !value.startsWith('{')) return text
  if (value.startsWith('[')) return /^\[\s*(["'])(.*?)\1/.exec(value)?.[2]
  if (value.startsWith('{')) return /(?:^\{|,)\s*["']?version["']?\s*=\s*(["'])(.*?)\1/.exec(value)?.[2]
  return undefined
}
