/*
 * Follows one paired phone through the three ways it gets data: a snapshot with its epoch and seq,
 * live events, and a resume from that seq. The tests compare these ways with each other, since a
 * phone may switch between them at any break. They check that rights filter each way alike, that a
 * resume turns into a gap when the position no longer counts or the events weigh too much, and
 * that project settings come without their private parts.
 */
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { pairPhone } from '../../../tests/support/remote.ts'
import type { Project } from '../../shared/types.ts'
import { updateProject } from '../db/projects.ts'
import { createTask, updateTask } from '../db/tasks.ts'
import { type BusEvent, emit } from '../events.ts'
import type { DesktopStatus } from './desktopStatus.ts'
import { localRevoke } from './revocation.ts'
import { type RemoteResume, type RemoteSnapshot, subscribeRemote } from './sync.ts'

useDatabase()

test('a phone that was away gets the events it has missed, and only of what it may see', async () => {
  const [mine, hidden] = [newProject(), newProject()]
  const phone = pairPhone()
  phone.limit({ project_ids: JSON.stringify([mine.id]) })
  const task = createTask({ projectId: mine.id, title: 'Old', description: '' })
  const { epoch, seq, ...copy } = await phone.get<RemoteSnapshot>('sync.snapshot')
  expect(copy).toMatchObject({ projects: [{ id: mine.id }], tasks: { [mine.id]: [task] } })
  expect(Object.keys(copy.chat)).toEqual([mine.id])
  expect(await phone.get<DesktopStatus>('desktop.status')).toMatchObject({ epoch, seq, online: true })

  const live: BusEvent[] = []
  const end = subscribeRemote(phone.id, (event) => live.push(event))
  // Three events follow, so seq grows by 3, but the phone gets one: the second belongs to a
  // project outside its limit and the third is for the desktop window only. Seq counts hidden
  // events too, so it tells how far the bus has come and not how many events were handed on.
  updateTask(task.id, { title: 'New' })
  createTask({ projectId: hidden.id, title: 'Secret', description: '' })
  emit.deployOutput(mine.id, '.', 'For the window only')
  const missed = await phone.get<RemoteResume>('sync.resume', { epoch, sinceSeq: seq })
  expect(missed).toMatchObject({
    gap: false,
    seq: seq + 3,
    events: [{ type: 'taskChanged', payload: { title: 'New' } }],
  })
  expect(missed).toMatchObject({ events: live })

  // A position is refused when it lies ahead of the bus, here by one, or comes from another epoch.
  // Both answers carry the current position but no events.
  for (const since of [
    { epoch, sinceSeq: seq + 4 },
    { epoch: 'another-run-of-the-core', sinceSeq: seq },
  ]) {
    expect(await phone.get('sync.resume', since)).toEqual({ epoch, seq: seq + 3, gap: true })
  }
  // The epoch holds a digest of the phone's rights, so changing them voids the old position
  // although the bus still has the events.
  phone.limit({ project_ids: null })
  expect(await phone.get('sync.resume', { epoch, sinceSeq: seq })).toMatchObject({ gap: true })
  // The subscription still stands here. Rights are read again for each event, so the update after
  // the removal is dropped and live keeps its single event.
  localRevoke(phone.id)
  updateTask(task.id, { title: 'After removal' })
  end()
  expect(live).toHaveLength(1)
})

test('a phone that would get more than a snapshot is told to take one', async () => {
  const { id: projectId } = newProject()
  const phone = pairPhone()
  const { id } = createTask({ projectId, title: 'T', description: 'x'.repeat(50_000) })
  const { epoch, seq } = await phone.get<RemoteSnapshot>('sync.snapshot')
  const missed = (sinceSeq: number): Promise<RemoteResume> => phone.get('sync.resume', { epoch, sinceSeq })
  for (let step = 0; step < 5; step += 1) updateTask(id, { statusText: `${step}` })
  // Each event carries the whole task, so five make about 250,000 bytes and stay under the 300,000
  // that always pass. The sixth goes over, and a snapshot with the task once, about 50,000, is
  // cheaper.
  expect(await missed(seq)).toMatchObject({ gap: false })
  updateTask(id, { statusText: 'One more' })
  expect(await missed(seq)).toMatchObject({ gap: true })
  createTask({ projectId, title: 'Large', description: 'x'.repeat(500_000) })
  // After the six updates only the creation is missed. Its 500,000 bytes are over the small limit,
  // but a snapshot would hold this task and the first one, so the event is still the smaller
  // answer.
  expect(await missed(seq + 6)).toMatchObject({ gap: false })
})

test('no project that reaches a phone holds deploy commands or switches of tool servers', async () => {
  const { id, settings } = newProject()
  const phone = pairPhone()
  const live: unknown[] = []
  const end = subscribeRemote(phone.id, (event) => live.push(event))
  const { epoch, seq } = await phone.get<RemoteSnapshot>('sync.snapshot')
  // The same word stands once as a value and once as a key, so one search finds a leak of either
  // setting.
  const secret = { deployCommands: { '.': 'TOKEN=hush deploy' }, mcpOverrides: { hush: true } }
  updateProject(id, { settings: { ...settings, ...secret, maxReviewRounds: 7 } })
  end()
  const seen = [
    live,
    await phone.get<readonly Project[]>('projects.list'),
    await phone.get('sync.snapshot'),
    await phone.get('sync.resume', { epoch, sinceSeq: seq }),
    await phone.get('projects.settings', { projectId: id }),
  ]
  for (const answer of seen) {
    // Shows that the changed project is in the answer, without which the next check would pass on
    // an empty one.
    expect(JSON.stringify(answer)).toContain('"maxReviewRounds":7')
    expect(JSON.stringify(answer)).not.toContain('hush')
  }
})
