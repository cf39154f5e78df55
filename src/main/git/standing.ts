import { readGit, splitNul } from './run.ts'

/**
 * Whether a checkout still has what a commit brought: not when its history has lost the commit, or a later one reverts it.
 * Amending and rebasing give a commit another id, but leave it its author and time.
 */
export async function stands(checkout: string, commit: string): Promise<boolean> {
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

interface Logged {
  readonly id: string
  readonly authored: string
  /** Every changed file with its new content. */
  readonly files: readonly string[]
}

/**
 * The commits that bring the same: a rebase puts those of a merged branch in place of the merge, and a squash makes the
 * change part of another commit.
 */
async function copiesOf(checkout: string, commit: string): Promise<readonly string[]> {
  const filesIn = (raw: readonly string[]): readonly string[] =>
    raw.map((line) => line.replace(/^:\S+ (\S+) \S+ (\S+) \S+/, '$1 $2'))
  const raw = ['--raw', '--no-abbrev', '--no-renames']
  const list = async (range: string): Promise<readonly Logged[]> => {
    const log = ['log', '--no-show-signature', ...raw, '--format=%x00%h %at %ae', range, '--']
    return splitNul(await readGit(checkout, log)).map((entry) => {
      const [head = '', ...changes] = lines(entry)
      const gap = head.indexOf(' ')
      return { id: head.slice(0, gap), authored: head.slice(gap), files: filesIn(changes) }
    })
  }
  try {
    const authored = (await list(`${commit}^1..${commit}`)).map((brought) => brought.authored)
    const files = filesIn(lines(await readGit(checkout, ['diff-tree', '-r', ...raw, `${commit}^1`, commit, '--'])))
    const bringsAll = (other: Logged): boolean => files.length > 0 && files.every((file) => other.files.includes(file))
    const others = await list(`${commit}..HEAD`)
    return others.filter((other) => authored.includes(other.authored) || bringsAll(other)).map(({ id }) => id)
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
