import { dirname, join } from 'node:path'
import { readIfExists } from '../base/files.ts'
import { realPath } from '../base/realPath.ts'
import { firstLine, isGemsetName, parseVersionFile, VERSION_FILES, type VersionFile } from './versionFiles.ts'

/** The Ruby that a project asks for. */
export interface RubyRequest {
  readonly version: string
  readonly gemset?: string
  /** The file that asks for it. */
  readonly source: VersionFile
}

interface Discovery {
  readonly request?: RubyRequest
  /** Folders and files whose change can change the answer. */
  readonly watched: readonly string[]
}

/** Searches from the folder upward. The home folder and what lies above it are a user's defaults, not a project's wish. */
export function discoverRequestedRuby(start: string, home: string): Discovery {
  const watched: string[] = []
  const realHome = realPath(home)
  for (let folder = start; ; folder = dirname(folder)) {
    if (folder === home || (realHome !== undefined && realPath(folder) === realHome)) return { watched }
    watched.push(folder)
    for (const file of VERSION_FILES) {
      const path = join(folder, file)
      const text = readIfExists(path)
      if (text === null) continue
      const parsed = parseVersionFile(file, text, folder)
      watched.push(path, ...parsed.watched)
      if (parsed.wish.kind === 'unsupported') return { watched }
      if (parsed.wish.kind === 'version') {
        const { version, gemset: written } = parsed.wish
        const found = findGemset(start, folder)
        const gemset = found.gemset ?? written
        const request = { version, source: file, ...(gemset === undefined ? {} : { gemset }) }
        return { request, watched: [...watched, ...found.watched] }
      }
    }
    if (folder === dirname(folder)) return { watched }
  }
}

/** A gemset named anywhere between the start and the folder that names the version. */
function findGemset(start: string, last: string): { readonly gemset?: string; readonly watched: readonly string[] } {
  const watched: string[] = []
  for (let folder = start; ; folder = dirname(folder)) {
    const path = join(folder, '.ruby-gemset')
    const text = readIfExists(path)
    if (text !== null) {
      watched.push(path)
      const gemset = firstLine(text)
      if (gemset !== undefined && isGemsetName(gemset)) return { gemset, watched }
    }
    if (folder === last || folder === dirname(folder)) return { watched }
  }
}
