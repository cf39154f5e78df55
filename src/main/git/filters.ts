import { lookInside } from './checkoutFiles.ts'
import { gitWithoutHooks } from './run.ts'

/** Those of the files that git stores as a filter makes them. */
export async function filteredFiles(checkout: string, paths: readonly string[]): Promise<readonly string[]> {
  const files = paths.filter((path) => lookInside(checkout, path)?.isFile())
  return [...(await filtersOf(checkout, files)).keys()]
}

/** The names of the filters that some of the paths go through; with an environment, as the index that it names has the rules. */
export async function filtersOf(
  checkout: string,
  paths: readonly string[],
  env?: Readonly<Record<string, string>>,
): Promise<ReadonlyMap<string, string>> {
  if (paths.length === 0) return new Map()
  const ask = ['check-attr', ...(env ? ['--cached'] : []), '-z', '--stdin', 'filter']
  const input = paths.join('\0')
  const pieces = (await gitWithoutHooks(checkout, ask, env ? { env, input } : { input })).split('\0')
  // Path, "filter" and its value, three pieces each.
  return new Map(
    pieces.flatMap((path, at) => {
      const filter = pieces[at + 2] ?? ''
      return at % 3 === 0 && !/^(?:unspecified|unset|)$/.test(filter) ? [[path, filter]] : []
    }),
  )
}
