import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  cpSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { makeEmptyRepo, makeFolder, type TestRepo } from '../../../tests/support/repos.ts'
import { agentEnters, agentLeaves, plantedSettings, recallPlantedSettings } from './plantedSettings.ts'
import { readStatuses } from './readStatuses.ts'
import { repoStatus, scanRepos } from './repos.ts'
import { commit } from './repoActions.ts'

let project = ''
let marks = ''
beforeEach(() => {
  project = makeFolder()
  marks = makeFolder()
  recallPlantedSettings({ atWork: {}, left: [] })
})

const checkouts = async (): Promise<readonly string[]> =>
  (await scanRepos(project, 5)).map((path) => join(project, path))
const enter = async (): Promise<void> => agentEnters(project, await checkouts())
const leave = async (): Promise<void> => agentLeaves(project, await checkouts())
const program = (name: string): string => `touch '${join(marks, name)}'; false`

/** All that the repositories view asks, of each by itself and of all together. */
async function look(): Promise<Readonly<Record<string, string>>> {
  const folders = await checkouts()
  await readStatuses(folders)
  const states = await Promise.all(folders.map((folder) => repoStatus(folder)))
  return Object.fromEntries(
    states.map(({ name, error }) => [name, error?.replace(/.* has appeared during|.* is new since/, '…') ?? '']),
  )
}

/** Commits a file and changes it, so that git has to look at it again. */
function makeChanged(name: string): TestRepo {
  const repo = makeEmptyRepo(join(project, name))
  repo.commit('A file', { a: '1\n', '.gitattributes': 'a filter=f\n' })
  repo.write({ a: '2\n' })
  return repo
}

const PLANTS: Readonly<Record<string, (repo: TestRepo) => void>> = {
  monitor: (repo) => repo.git('config', 'core.fsmonitor', program('monitor')),
  filter: (repo) => repo.git('config', 'filter.f.clean', program('filter')),
  process: (repo) => repo.git('config', 'filter.f.process', program('process')),
  hook: ({ path }) => {
    mkdirSync(join(path, '.git/hooks'), { recursive: true })
    writeFileSync(join(path, '.git/hooks/pre-commit'), `#!/bin/sh\n${program('hook')}`, { mode: 0o755 })
  },
  include: (repo) => {
    repo.write({ more: `[core]\n\tfsmonitor = "${program('include')}"\n` })
    repo.git('config', 'include.path', '../more')
  },
  perWorktree: (repo) => {
    repo.git('config', 'extensions.worktreeConfig', 'true')
    repo.git('config', '--worktree', 'core.fsmonitor', program('perWorktree'))
  },
  file: ({ path, git }) => {
    git('config', 'core.fsmonitor', program('file'))
    renameSync(join(path, '.git'), join(path, 'kept'))
    writeFileSync(join(path, '.git'), 'gitdir: kept\n')
  },
  bare: ({ path, git }) => {
    git('config', 'core.fsmonitor', program('bare'))
    git('config', 'core.worktree', path)
    cpSync(join(path, '.git'), path, { recursive: true })
    writeFileSync(join(path, '.git/HEAD'), '')
  },
  oneLine: ({ path }) => {
    appendFileSync(join(path, '.git/config'), `[core] fsmonitor = "${program('oneLine')}"\n`)
  },
  lookalike: (repo) => {
    repo.git('config', 'remote.origin.url', 'https://example.org/a')
    repo.git('config', 'remote.origin.uploadpack', `${program('lookalike')} .url = https://example.org/a`)
  },
  linked: ({ path, git }) => {
    git('config', '-f', 'tool.ini', 'core.fsmonitor', program('linked'))
    rmSync(join(path, '.git/config'))
    linkSync(join(path, 'tool.ini'), join(path, '.git/config'))
  },
  later: ({ path }) => {
    // Nothing is wrong with them until something writes these files.
    rmSync(join(path, '.git/config'))
    symlinkSync('../tool.ini', join(path, '.git/config'))
  },
  promisor: (repo) => {
    repo.git('config', 'remote.origin.promisor', 'true')
    repo.git('config', 'remote.origin.url', `ext::sh -c ${program('promisor').replaceAll(' ', '% ')}`)
  },
}

test('git starts nothing that the assistant’s commands have put into the settings of a repository', async () => {
  await enter()
  for (const [name, plant] of Object.entries(PLANTS)) plant(makeChanged(name))
  makeChanged('harmless').git('remote', 'add', 'origin', 'git@example.org:a/b.git')

  const atWork = await look()
  expect(new Set(Object.values(atWork))).toEqual(new Set([expect.stringContaining('when the reply has ended')]))
  await leave()
  // A killed core starts with what it has stored.
  recallPlantedSettings(JSON.parse(JSON.stringify(plantedSettings())) as never)
  const { harmless, ...planted } = await look()
  expect(harmless).toBe('')
  expect(Object.keys(planted).sort()).toEqual(Object.keys(PLANTS).sort())
  for (const error of Object.values(planted)) expect(error).toContain('git could start any program')

  // Moved by the user, who has not looked into it.
  renameSync(join(project, 'monitor'), join(project, 'moved'))
  expect((await look())['moved']).toContain('core.fsmonitor')
  await expect(commit(join(project, 'hook'), 'Mine')).rejects.toThrow('hooks/pre-commit')
  expect(readdirSync(marks)).toEqual([])

  // Files of the project, which the user saves for other reasons.
  for (const file of ['linked/tool.ini', 'file/kept/config']) appendFileSync(join(project, file), '# More\n')
  expect(await look()).toMatchObject({
    linked: expect.any(String) as string,
    file: expect.stringContaining('fsmonitor') as string,
  })
  expect(readdirSync(marks)).toEqual([])

  // Editors note something there at any time.
  appendFileSync(join(project, 'moved/.git/config'), '[branch "main"]\n\tnote = 1\n')
  const { moved } = await look()
  expect(readdirSync(marks)).toEqual([])
  const wayOut = /`(.+)`/.exec(moved ?? '')?.[1] ?? 'false'
  await enter()
  // Git reads the settings below ".git" again.
  rmSync(join(project, 'bare/HEAD'))
  writeFileSync(join(project, 'bare/.git/HEAD'), 'ref: refs/heads/main\n')
  execFileSync('sh', ['-c', wayOut])
  expect(await look()).toMatchObject({ moved: '', bare: expect.stringContaining('when the reply has') as string })
  await leave()
  expect(await look()).toMatchObject({ moved: '', bare: expect.stringContaining('core.fsmonitor') as string })
  expect(readdirSync(marks)).toEqual(['monitor'])
})

test('what the user sets up during a reply like their other repositories works after it', async () => {
  const before = makeChanged('before')
  const hook = { '.git/hooks/pre-commit': '#!/bin/sh\nrun-checks\n' }
  const settings = { 'core.hooksPath': '.husky/_', 'filter.git-crypt.clean': '"git-crypt" clean' }
  const setUp = ({ git, write }: TestRepo): void => {
    write(hook)
    for (const [name, value] of Object.entries(settings)) git('config', name, value)
  }
  setUp(before)
  before.git('config', 'core.fsmonitor', '.git/watch')
  before.git('config', 'remote.origin.url', '../central')
  await enter()
  setUp(makeChanged('alike'))
  before.git('worktree', 'add', '--quiet', '../linked')
  const noted = makeChanged('noted')
  noted.git('remote', 'add', 'origin', 'https://example.org/a.git')
  noted.git('config', 'branch.main.vscode-merge-base', 'origin/main')
  // The same words, but other programs and places.
  makeChanged('watched').git('config', 'core.fsmonitor', '.git/watch')
  makeChanged('pushed').git('config', 'remote.origin.url', '../central')
  makeChanged('hooked').write({ '.git/hooks/pre-commit': '#!/bin/sh\nrun-others\n' })
  await leave()
  expect(await look()).toEqual({
    before: '',
    alike: '',
    linked: '',
    noted: '',
    watched: expect.stringContaining('see core.fsmonitor in') as string,
    pushed: expect.stringContaining('see remote.origin.url in') as string,
    hooked: expect.stringContaining('see hooks/pre-commit in') as string,
  })
})

/** Each as "name value" for "git config". */
const SET_UP: Readonly<Record<string, readonly string[]>> = {
  partialClone: [
    'remote.origin.url https://example.org/a.git',
    'remote.origin.promisor true',
    'remote.origin.partialclonefilter blob:none',
    'extensions.partialClone origin',
  ],
  fork: [
    'remote.upstream.url https://example.org/a.git',
    'remote.upstream.fetch +refs/heads/*:refs/remotes/upstream/*',
    'branch.main.remote upstream',
  ],
  pullRequest: [
    'branch.main.remote https://example.org/fork.git',
    'branch.main.pushRemote git@example.org:fork.git',
    'branch.main.merge refs/heads/main',
  ],
  hostAlias: ['remote.origin.url work:acme/x.git', 'branch.main.remote origin'],
  merging: ['rerere.enabled true', 'rerere.autoUpdate true', 'diff.algorithm histogram'],
  gitflow: ['gitflow.branch.master main', 'gitflow.prefix.feature feature/', 'gitflow.prefix.versiontag v'],
  login: ['credential.https://example.org.username me', 'credential.username me'],
  lfs: ['lfs.https://example.org/a.git/info/lfs.access basic'],
  signing: ['gpg.format ssh', 'user.signingKey ~/.ssh/id.pub', 'commit.gpgSign true'],
  names: ['core.commentChar ;', 'core.excludesFile ~/.ignored'],
}

const LEADING_ELSEWHERE: Readonly<Record<string, readonly string[]>> = {
  folder: ['branch.main.remote ../evil'],
  noAddress: ['branch.main.pushRemote upstream', 'remote.upstream.fetch +refs/heads/*:refs/remotes/upstream/*'],
  missingFiles: ['extensions.partialClone ../evil'],
  program: ['branch.main.remote ext::sh'],
  helper: ['remote.origin.url work::acme/x.git'],
  fileAddress: ['remote.origin.url file:///evil'],
  signer: ['gpg.program evil'],
  asker: ['credential.https://example.org.helper evil'],
  differ: ['diff.external evil'],
}

test('usual settings that name no program leave a new repository open', async () => {
  await enter()
  for (const [name, settings] of Object.entries({ ...SET_UP, ...LEADING_ELSEWHERE })) {
    const { git } = makeEmptyRepo(join(project, name))
    for (const entry of settings) git('config', ...entry.split(/ (.*)/, 2))
  }
  await leave()
  const closed = Object.entries(await look()).flatMap(([name, error]) => (error === '' ? [] : [name]))
  expect(closed.toSorted()).toEqual(Object.keys(LEADING_ELSEWHERE).toSorted())
})

test('repositories of the user keep their programs, whenever they get them', async () => {
  const before = makeChanged('before')
  const linked = makeChanged('linked')
  renameSync(join(linked.path, '.git'), join(marks, 'git'))
  symlinkSync(join(marks, 'git'), join(linked.path, '.git'))
  await enter()
  before.git('config', 'core.fsmonitor', program('before'))
  expect(await look()).toEqual({ before: '', linked: '' })
  await leave()
  makeChanged('after').git('config', 'core.fsmonitor', program('after'))
  expect(await look()).toEqual({ before: '', linked: '', after: '' })
  expect(readdirSync(marks)).toEqual(['after', 'before', 'git'])

  // Another one in its place is none of theirs.
  await enter()
  renameSync(before.path, join(marks, 'moved'))
  makeChanged('before').git('config', 'core.fsmonitor', program('other'))
  expect((await look())['before']).toContain('when the reply has ended')
  await leave()
  expect((await look())['before']).toContain('core.fsmonitor')
  expect(existsSync(join(marks, 'other'))).toBe(false)
})
