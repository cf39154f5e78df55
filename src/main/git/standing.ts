import { readGit, splitNul } from './run.ts'

/**
 * Whether a checkout still has what a commit brought: not when its history has lost the commit, or a later one reverts it.
 * Amending and rebasing give a commit another id, but leave it its author and time.
 */
export async function stands(checkout: string, commit: string): Promise<boolean> {
  if (await isAsBrought(checkout, commit)) return true
  const inHistory = await readGit(checkout, ['merge-base', '--is-ancestor', commit, 'HEAD']).then(
    () => true,
    () => false,
  )
  const carriers = inHistory ? [commit] : await copiesOf(checkout, commit)
  // A revert that was rebased as well still names the commit by its former id.
  if (carriers.length === 0 || (await isReverted(checkout, commit))) return false
  for (const carrier of carriers) if (!(await isReverted(checkout, carrier))) return true
  return false
}

/** Every file is still as the commit left it, though the user may have made another commit of it. */
async function isAsBrought(checkout: string, commit: string): Promise<boolean> {
  const changed = async (from: string, to: string): Promise<readonly string[]> =>
    splitNul(await readGit(checkout, ['diff-tree', '-r', '-z', '--name-only', '--no-renames', from, to, '--']))
  try {
    const since = new Set(await changed(commit, 'HEAD'))
    const brought = await changed(`${commit}^1`, commit)
    return brought.length > 0 && !brought.some((path) => since.has(path))
  } catch {
    // Git has forgotten the commit.
    return false
  }
}

/** A rebase puts the commits of a merged branch in place of the merge. */
async function copiesOf(checkout: string, commit: string): Promise<readonly string[]> {
  const list = async (range: string): Promise<readonly { readonly id: string; readonly authored: string }[]> => {
    const log = await readGit(checkout, ['log', '--no-show-signature', '--format=%h %at %ae', range, '--'])
    return lines(log).map((line) => {
      const gap = line.indexOf(' ')
      return { id: line.slice(0, gap), authored: line.slice(gap) }
    })
  }
  try {
    const brought = (await list(`${commit}^1..${commit}`)).map(({ authored }) => authored)
    return (await list(`${commit}..HEAD`)).filter(({ authored }) => brought.includes(authored)).map(({ id }) => id)
  } catch {
    // Git has forgotten the commit.
    return []
  }
}

/** A revert can be reverted as well. */
async function isReverted(checkout: string, commit: string): Promise<boolean> {
  const says = ['--fixed-strings', `--grep=This reverts commit ${commit}`]
  const reverts = lines(await readGit(checkout, ['rev-list', '--abbrev-commit', ...says, `${commit}..HEAD`, '--']))
  for (const revert of reverts) if (!(await isReverted(checkout, revert))) return true
  return false
}

function lines(text: string): readonly string[] {
  return text.split('\n').filter((line) => line !== '')
}
