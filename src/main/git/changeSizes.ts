import { readGit, splitNul } from './run.ts'

/** How many lines of each changed file are others. One without lines, such as a picture, counts as well. */
export async function changeSizes(repo: string, from: string, to: string): Promise<ReadonlyMap<string, number>> {
  const diff = await readGit(repo, ['diff-tree', '-r', '-z', '--no-renames', '--numstat', from, to, '--'])
  return new Map(
    splitNul(diff).map((entry) => {
      const [added, removed, ...path] = entry.split('\t')
      return [path.join('\t'), 1 + (Number(added) || 0) + (Number(removed) || 0)]
    }),
  )
}
