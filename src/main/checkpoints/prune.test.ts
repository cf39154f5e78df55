/*
 * Tests pruning and git's own clearing up on real repositories in temporary folders, with a test
 * database behind the chat turns. The pruning tests create checkpoints with times in the past, tie
 * some of them to finished turns, and compare what is left. The storage folder is shared by the
 * tests, and the last one lists it in full.
 */
import { readdirSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { makeEmptyRepo, makeFolder, makeRepo } from '../../../tests/support/repos.ts'
import { endChatTurn, getChatMessage, setChatTurnChanges } from '../db/chatMessages.ts'
import { recordChatTurn } from '../db/chatTurns.ts'
import { collectGarbage } from './collect.ts'
import { createCheckpoints } from './create.ts'
import { pruneCheckpoints } from './prune.ts'
import { DAY_MS } from './storage.ts'

const data = makeFolder()
process.env['KIVO_USER_DATA'] = data
useDatabase()

test('worktrees of one repository count their checkpoints apart', async () => {
  const root = makeFolder()
  const repo = makeEmptyRepo(join(root, 'a'))
  repo.commit('First')
  repo.git('worktree', 'add', '--quiet', '../b')
  const project = newProject(root)
  const replies = []
  for (const now of [3, 2, 1].map((ago) => Date.now() - ago)) {
    const [, { id }] = recordChatTurn(project.id, 'Work', { provider: 'claude', model: 'm' })
    setChatTurnChanges(
      id,
      [{ repo: 'b', path: 'f', status: 'added' }],
      (await createCheckpoints(project, { now })).checkpoints,
    )
    endChatTurn(id, 'completed', null)
    replies.push(id)
  }
  // Every bundle adds one ref for a and one for b, and both worktrees see all six. The limit of 2
  // is taken times two worktrees, so four refs stay and the two of the oldest turn go. Without
  // that factor the second reply would lose its Undo too.
  const pruned = { prunedRefs: 2, invalidatedMessages: [replies[0]], errors: [] }
  expect(await pruneCheckpoints({ maxPerRepo: 2 })).toMatchObject(pruned)
})

test('git clears up after checkpoints once it is worth it, but for what is new', async () => {
  const repo = makeRepo()
  const objects = ['old', 'new'].map((content) => {
    repo.write({ content })
    return repo.git('hash-object', '-w', 'content')
  })
  const [old = ''] = objects
  const file = join(repo.path, '.git/objects', old.slice(0, 2), old.slice(2))
  const before = new Date(Date.now() - 15 * DAY_MS)
  utimesSync(file, before, before)
  const left = (): readonly boolean[] =>
    objects.map((id) => repo.git('cat-file', '--batch-check', '--batch-all-objects').includes(id))
  // Without a second argument nothing goes from so small a repository, though one object is 15
  // days old.
  await collectGarbage(repo.path)
  expect(left()).toEqual([true, true])
  await collectGarbage(repo.path, 0)
  expect(left()).toEqual([false, true])
})

test('after 30 days a checkpoint goes with all its parts, whether a turn counts on it or not', async () => {
  const root = makeFolder({ 'loose.txt': '1' })
  const repo = makeEmptyRepo(join(root, 'a'))
  const project = newProject(root)
  const now = Date.now()
  const ages = [31, 31, 1].map((days) => now - days * DAY_MS)
  const [old, , young] = await Promise.all(ages.map((time) => createCheckpoints(project, { now: time })))
  const replies = [old, young].map((bundle) => {
    const [, { id }] = recordChatTurn(project.id, 'Work', { provider: 'claude', model: 'm' })
    setChatTurnChanges(id, [{ repo: 'a', path: 'f', status: 'added' }], bundle!.checkpoints)
    endChatTurn(id, 'completed', null)
    return id
  })
  // Both bundles of 31 days ago have one ref and one loose snapshot, but only one of them has a
  // reply to invalidate.
  const pruned = { prunedRefs: 2, prunedLooseSnapshots: 2, invalidatedMessages: [replies[0]], errors: [] }
  expect(await pruneCheckpoints()).toEqual(pruned)
  expect(repo.git('for-each-ref', '--format=%(refname)')).toBe(young!.repos[0]!.ref)
  expect(readdirSync(join(data, 'checkpoints')).sort()).toEqual([`loose-${young!.loose!.id}`, `turn-${young!.id}`])
  expect(replies.map((id) => getChatMessage(id)?.undoable)).toEqual([false, true])
  expect(getChatMessage(replies[0]!)?.changes).toHaveLength(1)

  // With the project folder gone there are no refs to list, so the reply must lose its Undo by the
  // dates noted in its checkpoints, which are 31 days old by then.
  rmSync(root, { recursive: true })
  expect(await pruneCheckpoints({ now: now + 30 * DAY_MS })).toMatchObject({
    invalidatedMessages: [replies[1]],
    errors: [],
  })
  expect(readdirSync(join(data, 'checkpoints'))).toEqual([])
})
