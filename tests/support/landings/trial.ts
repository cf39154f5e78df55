import { fork } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  cpSync,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { settleLanding } from '../../../src/main/git/landing/interrupted.ts'
import { forgetLanding, interruptedLanding } from '../../../src/main/git/landing/note.ts'
import { type ApplyOptions, applyToMain, copyToMain } from '../../../src/main/git/landing/landing.ts'
import { clearLeftovers } from '../../../src/main/startup/leftovers.ts'
import type { ApplyResult, CopyResult } from '../../../src/shared/types.ts'
import { makeRepo, makeWorktree, openRepo, type TestRepo } from '../repos.ts'

// One random landing, held against what plain git says. The same number always gives the same case, except for the
// moment at which a core is killed.

const BRANCH = 'kivo/work-abcde'

export interface Order extends ApplyOptions {
  readonly copy: boolean
}

export const land = ({ copy, ...options }: Order): Promise<ApplyResult | CopyResult> =>
  copy ? copyToMain(options) : applyToMain(options)

interface Dice {
  readonly below: (limit: number) => number
  readonly pick: <T>(list: readonly T[]) => T
  readonly chance: (percent: number) => boolean
}

function dice(seed: number): Dice {
  let state = seed * 2654435761 + 1
  const below = (limit: number): number => {
    state = (Math.imul(state ^ (state >>> 15), 2246822519) + 374761393) | 0
    return ((state ^ (state >>> 13)) >>> 0) % limit
  }
  return { below, pick: (list) => list[below(list.length)]!, chance: (percent) => below(100) < percent }
}

const NAMES = [
  'a', 'b c', 'é.txt', 'quo"te', 'tab\there', 'new\nline', ':colon', '-dash', '*star', 'back\\slash', 'run.bat', 'x.rot',
  'd/f', 'd/g', 'd/deep/h', 'e/i', 'e/j', 'log/k',
] // prettier-ignore

const ATTRIBUTES = [
  '',
  '',
  '* text=auto\n',
  '* text eol=crlf\n',
  '*.bat text eol=crlf\n* ident\n',
  '*.rot filter=rot\n',
]

const SETTINGS = [
  ['merge.ff', 'false'], ['merge.ff', 'only'], ['branch.main.mergeOptions', '--no-commit'], ['core.autocrlf', 'true'],
  ['core.autocrlf', 'input'], ['core.safecrlf', 'true'], ['status.showUntrackedFiles', 'no'], ['merge.directoryRenames', 'true'],
  ['merge.renames', 'false'], ['diff.renames', 'copies'], ['commit.cleanup', 'strip'], ['merge.verifySignatures', 'true'],
  ['submodule.recurse', 'true'], ['rerere.enabled', 'true'], ['merge.conflictStyle', 'diff3'], ['core.untrackedCache', 'true'],
  ['core.splitIndex', 'true'], ['index.version', '4'], ['status.renames', 'false'], ['diff.noprefix', 'true'],
  ['core.quotePath', 'false'], ['merge.autoStash', 'true'], ['apply.whitespace', 'fix'], ['diff.ignoreSubmodules', 'all'],
] as const // prettier-ignore

let lines = 0
/** Every line is written once, so that a lost one can be told. */
const line = (owner: string): string => `${owner}-${(lines += 1)}.`

function text(owner: string, d: Dice): string {
  const end = d.chance(25) ? '\r\n' : '\n'
  return Array.from({ length: 3 + d.below(8) }, () => line(owner) + end).join('')
}

function editText(old: string, owner: string, d: Dice): string {
  const rows = old.split(/(?<=\n)/)
  const at = d.below(rows.length + 1)
  rows.splice(at, d.below(2), line(owner) + (old.includes('\r\n') ? '\r\n' : '\n'))
  return rows.join('')
}

/** Changes a few files, as a task, main's next commit or the user would. */
function change(repo: TestRepo, owner: string, d: Dice, count: number): void {
  const has = (path: string): boolean => lstat(repo, path)?.isFile() ?? false
  for (let n = 0; n < count; n += 1) {
    const path = d.pick(NAMES)
    const free = [path, dirname(path), dirname(dirname(path))].every(
      (part) => part === '.' || !lstat(repo, part) || lstat(repo, part)!.isDirectory(),
    )
    const kind = d.below(100)
    if (has(path)) {
      if (kind < 65) repo.write({ [path]: editText(repo.read(path)!, owner, d) })
      else if (kind < 75) repo.write({ [path]: null })
      else if (kind < 80) chmodSync(join(repo.path, path), 0o755)
      else if (kind < 88) repo.write({ [`moved-${owner}-${n}`]: repo.read(path), [path]: null })
      else if (kind < 92) repo.write({ [path]: null, [`${path}/inner`]: text(owner, d) })
      else if (path.includes('/') && kind < 96) {
        repo.write({ [dirname(path)]: null })
        if (d.chance(50)) symlinkSync('a', join(repo.path, dirname(path)))
        else repo.write({ [dirname(path)]: text(owner, d) })
      }
    } else if (free && !lstat(repo, path)) repo.write({ [path]: text(owner, d) })
  }
}

function lstat(repo: TestRepo, path: string): ReturnType<typeof lstatSync> | undefined {
  try {
    return lstatSync(join(repo.path, path))
  } catch {
    return undefined
  }
}

function tryGit(repo: TestRepo, ...args: readonly string[]): string {
  try {
    return repo.git(...args)
  } catch (error) {
    return (error as { stdout?: string }).stdout ?? ''
  }
}

/** What the user has done in the main checkout since the last commit. */
function busyUser(repo: TestRepo, d: Dice): void {
  change(repo, 'mine', d, d.below(5))
  if (d.chance(40)) tryGit(repo, '--literal-pathspecs', 'add', '-A', '--', d.pick(NAMES))
  if (d.chance(15)) tryGit(repo, 'add', '-A')
  change(repo, 'mine', d, d.below(3))
  const free = (path: string): boolean => !lstat(repo, path) && !lstat(repo, dirname(path))?.isFile()
  const extra: readonly (() => void)[] = [
    () => repo.write({ 'own.ignored': text('mine', d) }),
    () => chmodSync(join(repo.path, 'own'), 0o600),
    () => tryGit(repo, '--literal-pathspecs', 'rm', '--cached', '--quiet', d.pick(NAMES)),
    () => tryGit(repo, '--literal-pathspecs', 'add', '--intent-to-add', d.pick(NAMES)),
    () => {
      const path = d.pick(NAMES)
      if (lstat(repo, path)?.isFile()) repo.write({ [path]: null, [`${path}/x.ignored`]: text('mine', d) })
      if (d.chance(50)) tryGit(repo, '--literal-pathspecs', 'rm', '--cached', '--quiet', path)
    },
    () => {
      repo.write({ log: null })
      if (d.chance(50)) repo.write({ log: text('mine', d) })
    },
    () => {
      if (!free('inner')) return
      repo.write({ 'inner/x': text('mine', d) })
      const inner = openRepo(join(repo.path, 'inner'))
      inner.git('init', '--quiet')
      if (d.chance(50)) inner.commit('First')
    },
    () => tryGit(repo, '--literal-pathspecs', 'update-index', '--assume-unchanged', d.pick(NAMES)),
    () => tryGit(repo, '--literal-pathspecs', 'update-index', '--skip-worktree', d.pick(NAMES)),
    () => free('link') && symlinkSync(d.pick(['/nowhere/else', 'a', 'd']), join(repo.path, 'link')),
  ]
  repo.write({ own: text('mine', d) })
  if (d.chance(30)) repo.write({ own: null })
  for (const act of extra) if (d.chance(8) && (act !== extra[1] || lstat(repo, 'own'))) act()
}

interface State {
  readonly files: ReadonlyMap<string, string>
  readonly index: ReadonlyMap<string, string>
  readonly stashes: string
  readonly head: string
  readonly merging: boolean
  /** Files as the last commit has them. */
  readonly clean: readonly string[]
}

const EMPTY = 'e69de29bb2d1d6434b8b29ae775ad8c2e48c5391'

function look(repo: TestRepo): State {
  const files = new Map<string, string>()
  const visit = (folder: string): void => {
    for (const name of readdirSync(join(repo.path, folder))) {
      const path = folder ? `${folder}/${name}` : name
      // Of an inner repository only its history counts.
      if (path === '.git' || path === '.kivo' || /\.git\/(index|logs)$/.test(path)) continue
      const entry = lstatSync(join(repo.path, path))
      if (entry.isDirectory()) visit(path)
      else if (entry.isSymbolicLink()) files.set(path, `link ${readlinkSync(join(repo.path, path))}`)
      else files.set(path, `${(entry.mode & 0o777).toString(8)} ${readFileSync(join(repo.path, path), 'latin1')}`)
    }
  }
  visit('')
  const index = new Map<string, string>()
  for (const entry of repo.git('ls-files', '--stage', '-z').split('\0').filter(Boolean)) {
    const [key, path] = [entry.slice(0, entry.indexOf('\t')), entry.slice(entry.indexOf('\t') + 1)]
    // Of a file that was only announced nothing is left once it is deleted.
    if (key.includes(EMPTY) && !files.has(path)) continue
    index.set(path, (index.get(path) ?? '') + key)
  }
  const changed = new Set(repo.git('diff', '--name-only', '--no-renames', '-z', 'HEAD').split('\0'))
  return {
    clean: [...index.keys()].filter((path) => !changed.has(path)),
    files,
    index,
    stashes: repo.git('stash', 'list', '--format=%H'),
    head: repo.git('rev-parse', 'HEAD'),
    merging: existsSync(join(repo.path, '.git/MERGE_HEAD')),
  }
}

function differences(
  one: ReadonlyMap<string, string>,
  other: ReadonlyMap<string, string>,
  but: ReadonlySet<string>,
): string[] {
  return [...new Set([...one.keys(), ...other.keys()])].filter(
    (path) => !but.has(path) && one.get(path) !== other.get(path),
  )
}

export interface Outcome {
  /** What went wrong. */
  readonly faults: readonly string[]
  readonly kind: string
}

export async function runTrial(seed: number, landing: (order: Order) => Promise<Told> = land): Promise<Outcome> {
  const d = dice(seed)
  const start: Record<string, string> = { '.gitignore': '*.ignored\nlog\n' }
  for (const name of NAMES) if (d.chance(60)) start[name] = text('base', d)
  const attributes = d.pick(ATTRIBUTES)
  if (attributes) start['.gitattributes'] = attributes
  const repo = makeRepo(start)
  try {
    repo.git('config', 'filter.rot.clean', 'tr . !')
    repo.git('config', 'filter.rot.smudge', `${d.chance(30) ? 'sleep 0.1; ' : ''}tr ! .`)
    repo.git('add', '--force', '--all')
    repo.git('commit', '--quiet', '--allow-empty', '-m', 'All')
    if (d.chance(10)) {
      const library = makeRepo({ f: '1' })
      repo.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.path, 'sub')
      repo.commit('Submodule')
    }
    const tree = makeWorktree(repo, BRANCH)
    change(tree, 'task', d, 1 + d.below(5))
    if (d.chance(10)) tree.write({ '.gitattributes': d.pick(ATTRIBUTES) })
    if (d.chance(70)) tree.commit('Task')
    if (d.chance(50)) {
      change(repo, 'main', d, 1 + d.below(3))
      repo.commit('Main')
    }
    if (d.chance(20) && !lstat(repo, 'a')?.isDirectory()) {
      repo.write({ a: text('old', d) })
      tryGit(repo, 'stash', 'push', '--quiet')
    }
    for (let n = d.below(4); n > 0; n -= 1) repo.git('config', ...d.pick(SETTINGS))
    if (d.chance(85)) busyUser(repo, d)
    if (d.chance(3)) tryGit(repo, 'merge', '--no-commit', '--no-ff', BRANCH)
    const order: Order = {
      repo: repo.path,
      worktree: tree.path,
      branch: BRANCH,
      title: '# Work',
      taskId: 'task1',
      strategy: d.pick(['squash', 'merge']),
      stash: d.chance(90),
      copy: d.chance(30),
    }
    const before = look(repo)
    const result = await landing(order)
    forgetLanding(repo.path)
    const outcome = judge(repo, before, look(repo), order, result)
    const keep = process.env['KEEP']
    if (keep && outcome.faults.length > 0) {
      cpSync(repo.path, join(keep, String(seed)), { recursive: true, verbatimSymlinks: true })
    }
    return outcome
  } finally {
    rmSync(repo.path, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** What the user reads in the end: the result, or what the next start makes of the landing. */
export type Told =
  ApplyResult | CopyResult | { readonly settled: true; readonly stashKept: boolean; readonly commit?: string }

/** How long a landing writes in the main checkout, in milliseconds: a guess that each one betters. */
let usualLength = 400

/** `script` lands an order in a process of its own, which is killed at a random moment. */
export async function landAndKill(order: Order, script: string): Promise<Told> {
  const child = fork(script, ['land', JSON.stringify(order)])
  let result: Told | undefined
  const exit = once(child, 'exit')
  child.on('message', (message) => (result = message as Told))
  // Nothing is written there before the note.
  while (child.exitCode === null && !interruptedLanding(order.repo)) await sleep(2)
  const wrote = child.exitCode === null
  const kill = setTimeout(() => child.kill('SIGKILL'), Math.random() * usualLength)
  await exit
  clearTimeout(kill)
  // Rests where one landing in six comes to its end.
  if (wrote) usualLength *= result ? 0.9 : 1.02
  return result ?? startAgain(order)
}

/** What the next start does. */
export async function startAgain(order: Order): Promise<Told> {
  await clearLeftovers()
  const note = interruptedLanding(order.repo)
  return { settled: true, ...(note ? await settleLanding(order.repo, note) : { stashKept: false }) }
}

function judge(repo: TestRepo, before: State, after: State, order: Order, told: Told): Outcome {
  const faults: string[] = []
  const expect = (holds: boolean, fault: string): void => {
    if (!holds) faults.push(fault)
  }
  const settled = 'settled' in told
  const applied = after.head !== before.head
  const kept = after.stashes !== before.stashes
  const text = JSON.stringify(told)
  const kind = `${settled ? 'killed' : order.copy ? 'copy' : order.strategy}: ${
    settled
      ? `${applied ? 'landed' : 'taken back'}${kept ? ', stash kept' : ''}`
      : 'reason' in told
        ? told.reason === 'error'
          ? told.message.slice(0, 50)
          : told.reason
        : `ok${kept ? ', stash kept' : ''}`
  }`

  const landed = applied || (!settled && order.copy && 'ok' in told && told.ok)
  const [merged = ''] = tryGit(
    repo,
    'merge-tree',
    '--write-tree',
    '--name-only',
    '--no-messages',
    before.head,
    BRANCH,
  ).split('\n')
  const touched = new Set(
    landed ? repo.git('diff', '--name-only', '--no-renames', '-z', before.head, merged).split('\0') : [],
  )
  // What the task has changed goes on under the new name that the user has staged for the file.
  const names = repo.git('diff', '--cached', '--find-renames', '--diff-filter=R', '--name-status', '-z', before.head)
  for (const [, old, now] of names.matchAll(/R\d+\0([^\0]+)\0([^\0]+)/g)) if (touched.has(old!)) touched.add(now!)
  if (applied) expect(repo.git('rev-parse', 'HEAD^{tree}') === merged, 'main holds another tree than git’s own merge')
  if (!settled) {
    const claims = ('ok' in told && told.ok && !order.copy) || text.includes('Changes were applied')
    // A merge of what is there already succeeds.
    const wasThere = repo.git('merge-base', before.head, BRANCH) === repo.git('rev-parse', BRANCH)
    expect(claims === applied || (claims && wasThere), `told ${text}, but main has ${applied ? '' : 'not '}moved`)
  } else if (told.commit) expect(applied, 'tells of a commit that is not there')
  expect(before.merging === after.merging, 'a merge was left or ended')
  expect(!existsSync(join(repo.path, '.git/index.lock')), 'a lock was left')

  const stashed = kept ? repo.git('rev-parse', 'stash@{0}', 'stash@{0}^@').split('\n') : []
  const all =
    [...after.files.values()].join() +
    stashed.map((commit) => tryGit(repo, 'grep', '--text', '-h', '--fixed-strings', 'mine-', commit)).join()
  const lost = [...new Set([...before.files.values()].join().match(/mine-\d+\./g))].filter(
    (own) => !all.includes(own) && !all.includes(own.replace('.', '!')),
  )
  expect(lost.length === 0, `lines are lost: ${lost.join(' ')}`)
  const conflicts = !settled && 'conflicts' in told && told.conflicts.length > 0
  // Git writes a file of its own anew in the form that the rules of today ask for, also one whose absence it overlooks.
  const clean = new Set(before.clean)
  const isSameToGit = (path: string): boolean =>
    clean.has(path) &&
    [undefined, after.files.get(path)?.replaceAll('\r', '')].includes(before.files.get(path)?.replaceAll('\r', ''))
  if (kept) {
    expect(settled ? told.stashKept : /stash/.test(text), 'a stash was left without a word')
    const conflicting = [...after.index.values()].some((entry) => !entry.endsWith(' 0'))
    if (settled) expect(applied && conflicting, 'after a kill the changes stay in the stash')
  } else if (!conflicts) {
    const files = differences(before.files, after.files, touched).filter((path) => !isSameToGit(path))
    expect(
      files.length === 0,
      `files differ: ${files.map((path) => JSON.stringify([path, before.files.get(path)?.slice(0, 60), after.files.get(path)?.slice(0, 60)])).join(' ')}`,
    )
    const staged = differences(before.index, after.index, touched)
    expect(
      staged.length === 0,
      `staged differently: ${staged.map((path) => JSON.stringify([path, before.index.get(path), after.index.get(path)])).join(' ')}`,
    )
  }
  return { faults, kind }
}
