import { runGit, splitNul } from './run.ts'

/**
 * The text files with one of these words, as whole words. `where` are more of git's arguments. The words are one pattern: with several,
 * git takes minutes for a large file that is full of parts of one.
 */
export async function filesWith(
  checkout: string,
  words: readonly string[],
  ...where: readonly string[]
): Promise<readonly string[]> {
  if (words.length === 0) return []
  const pattern = words.map((word) => word.replaceAll(/[\\^$.*+?()[\]{}|]/g, '\\$&')).join('|')
  return splitNul(
    (await runGit(checkout, ['grep', '-l', '-I', '-z', '-w', '-E', '-e', `(${pattern})`, ...where])).stdout,
  )
}
