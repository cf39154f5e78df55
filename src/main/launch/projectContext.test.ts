/*
 * Checks which instruction files an agent still has to be told about, given the ones its program
 * loads by itself, and the warning about a new `.git`. The first test reads real folders through
 * `loadProjectContext` and feeds the contexts to `projectInstructions`; the fixtures below are
 * shared by its rows, which only read them.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeEmptyRepo, makeFolder } from '../../../tests/support/repos.ts'
import type { AgentProvider } from '../../shared/types.ts'
import {
  loadProjectContext,
  projectInstructions,
  toolsInstructions,
  watchWorkspaceGit,
  WORKSPACE_GIT_WARNING,
} from './projectContext.ts'
import { WORKSPACE_RULE } from './projectRules.ts'

/**
 * The spaces around `folder agents` must be trimmed, or `filesIn` would not match that file.
 */
const folder = makeFolder({ 'CLAUDE.md': 'folder claude', 'AGENTS.md': ' folder agents\n' })
const repository = makeEmptyRepo(join(folder, 'api'))
repository.write({ 'CLAUDE.md': 'repo claude', 'AGENTS.md': 'repo agents' })
const bare = makeFolder()

/** The files that the text holds, in their order. */
const filesIn = (text: string): readonly string[] =>
  [...text.matchAll(/\n(\w+ \w+)\n<\/project_file>/g)].map(([, file]) => file ?? '')

// In `repository.path`, Codex finds its own `AGENTS.md`, so only `repo claude` is added from the
// repository; in `bare` that file is missing and comes first. Claude also reads the folders above,
// so `folder claude` is left out.
test.each<[AgentProvider, string, readonly string[]]>([
  ['codex', repository.path, ['repo claude', 'folder agents', 'folder claude']],
  ['codex', bare, ['repo agents', 'repo claude', 'folder agents', 'folder claude']],
  ['claude', repository.path, ['repo agents', 'folder agents']],
  ['claude', bare, ['repo claude', 'repo agents', 'folder agents']],
  ['cursor', repository.path, ['repo agents', 'repo claude', 'folder agents', 'folder claude']],
])('%s in %s is told what its tool does not load', async (provider, cwd, files) => {
  const above = await loadProjectContext(folder, { withRepos: true })
  expect(above).toMatchObject({ isGitRepo: false, repos: ['api'] })
  // The rule about workspaces depends on `above`, which is no repository, although
  // `repository.path` itself is one.
  const text = projectInstructions(provider, await loadProjectContext(repository.path), cwd, above)
  expect(filesIn(text)).toEqual(files)
  expect(
    text.startsWith(`${WORKSPACE_RULE}\n\nProject instructions from the repository root:\n\n<project_file name="`),
  ).toBe(true)
})

test('a repository without instructions needs none', async () => {
  const repo = makeEmptyRepo()
  repo.write({ 'AGENTS.md': ' \n' })
  const context = await loadProjectContext(repo.path)
  // The blank text is kept as read; it is only when the section is built that it counts as empty.
  expect(context).toEqual({ claudeMd: null, agentsMd: ' \n', isGitRepo: true })
  expect(projectInstructions('gemini', context, repo.path)).toBe('')
  expect(toolsInstructions(true, false)).toBe('')
  expect(toolsInstructions(false, false)).toBe(WORKSPACE_RULE)
})

test('a .git that appears in a workspace is reported, one that was there is not', () => {
  const workspace = makeFolder()
  const check = watchWorkspaceGit(workspace)
  expect(check()).toBeUndefined()
  makeEmptyRepo(workspace)
  expect(check()).toBe(WORKSPACE_GIT_WARNING)
  // A new watch takes the existing `.git` as its starting point, so it has nothing to report.
  expect(watchWorkspaceGit(workspace)()).toBeUndefined()
})
