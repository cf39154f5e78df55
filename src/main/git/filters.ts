import { lookInside } from './checkoutFiles.ts'
import { gitWithoutHooks } from './run.ts'

/** Those of the files that git stores as a filter makes them. */
export async function filteredFiles(checkout: string, paths: readonly string[]): Promise<readonly string[]> {
  const files = paths.filter((path) => lookInside(checkout, path)?.isFile())
  if (files.length === 0) return []
  const ask = ['check-attr', '-z', '--stdin', 'filter']
  const pieces = (await gitWithoutHooks(checkout, ask, { input: files.join('\0') })).split('\0')
  // Path, "filter" and its value, three pieces each.
  return pieces.filter((_, at) => at % 3 === 0 && !/^(?:unspecified|unset|)$/.test(pieces[at + 2] ?? ''))
}
