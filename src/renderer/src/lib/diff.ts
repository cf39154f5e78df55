import { unquoteNames } from '../../../shared/gitNames.ts'

export interface DiffFile {
  readonly path: string
  /** Everything from the first hunk on, and of the lines before it those that say something to a reader. */
  readonly lines: readonly string[]
  /** How many columns of signs each line begins with: a file in conflict is compared with both sides. */
  readonly signs: number
}

/** These name a path alone, where the first line of a file has two with nothing but a blank between them. */
const [RENAMED_FROM, RENAMED_TO, COPIED_TO] = ['rename from ', 'rename to ', 'copy to ']
const HEADERS = ['index ', '--- ', '+++ ', 'new file mode', 'deleted file mode', 'similarity', 'rename ']

/** The files of a patch in git's format. */
export function parseDiff(patch: string): readonly DiffFile[] {
  const files: { path: string; lines: string[]; signs: number; inHunk: boolean }[] = []
  // The last line ends in a line feed too, which starts no further line.
  for (const line of patch.replace(/\n$/, '').split('\n')) {
    const file = files.at(-1)
    const combined = /^diff --(?:cc|combined) (.*)/.exec(line)?.[1]
    if (combined !== undefined || line.startsWith('diff --git')) {
      files.push({
        path: combined === undefined ? newPath(line) : unquoteNames(combined),
        lines: [],
        signs: 1,
        inHunk: false,
      })
    } else if (file) {
      if (!file.inHunk && line.startsWith('@@')) {
        file.inHunk = true
        file.signs = line.indexOf(' ') - 1
      }
      if (!file.inHunk) {
        if (line.startsWith(RENAMED_FROM)) file.path = unquoteNames(line.slice(RENAMED_FROM.length))
        if (line.startsWith(RENAMED_TO)) file.path += ` → ${unquoteNames(line.slice(RENAMED_TO.length))}`
        if (line.startsWith(COPIED_TO)) file.path = unquoteNames(line.slice(COPIED_TO.length))
      }
      // Inside a hunk "--- " is a removed line that begins with two dashes.
      if (file.inHunk || !HEADERS.some((header) => line.startsWith(header))) file.lines.push(line)
    }
  }
  return files.map(({ path, lines, signs }) => ({ path, lines, signs }))
}

function newPath(header: string): string {
  const [quoted] = / "b\/(?:[^"\\]|\\.)*"$/.exec(header) ?? []
  if (quoted !== undefined) return unquoteNames(quoted).slice(' b/'.length)
  // The same path twice, and " b/" may be a part of it.
  const [, path] = /^diff --git a\/(.*) b\/\1$/.exec(header) ?? []
  if (path !== undefined) return path
  const at = header.indexOf(' b/')
  return at < 0 ? header : header.slice(at + 3)
}
