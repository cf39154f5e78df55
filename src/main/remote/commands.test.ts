/*
 * Checks that a phone's command is carried out at most once, and that its recorded outcome can be
 * read later. The first test goes through the helpers of a paired phone, the others call
 * `executeCommand`, `commandStatus` and `paramsHash` directly. The records in the database carry
 * the state from one call to the next, so the tests also reopen the database and purge it.
 */
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { pairPhone } from '../../../tests/support/remote.ts'
import { initAttachments } from '../attachments.ts'
import { ServiceError } from '../base/errors.ts'
import { checkpointOperation } from '../base/operationContext.ts'
import { getDb, initDb } from '../db/open.ts'
import { purgeRemoteRecords } from '../db/remoteUpkeep.ts'
import { taskWatchers } from '../db/remoteWatches.ts'
import { listTasks } from '../db/tasks.ts'
import type { Task } from '../../shared/types.ts'
import { commandStatus, executeCommand, paramsHash } from './commands.ts'
import { transferHash } from './relay/chunks.ts'
import { UploadReference } from './uploads.ts'

const folder = useDatabase()

/**
 * Several tests use this same device and command id, so each needs a database without the records
 * of the one before: a leftover would be told again instead of running the new work.
 */
const command = { deviceId: 'phone', commandId: 'c', op: 'tasks.apply', params: {} }

test('a command that comes twice at once, and again after a lost reply, creates one task', async () => {
  initAttachments(folder())
  const { id: projectId } = newProject()
  const phone = pairPhone()
  const image = phone.upload(Buffer.from('bytes'))
  // The command id stays 'create' in every call; only the title varies, and with it the hash of
  // the parameters.
  const create = (title: string) =>
    phone.ask('tasks.create', { projectId, title, description: '', images: [image] }, 'create')
  const [first, second] = await Promise.all([create('One'), create('One')])
  // The second finds the record that the first has added before its work was done, and learns that
  // it is pending.
  expect(second).toMatchObject({ ok: false, error: { code: 'pending' }, state: { status: 'pending' } })
  const [task] = listTasks(projectId)
  expect(first).toMatchObject({ ok: true, result: { id: task!.id } })
  expect(await create('One')).toEqual(first)
  // The same id with another title gives another hash, which is refused before anything runs.
  expect(await create('Two')).toMatchObject({ ok: false, error: { code: 'conflict' } })
  expect(listTasks(projectId)).toHaveLength(1)
  expect(taskWatchers(task!.id)).toEqual([phone.id])

  const other = pairPhone()
  const asked = { commandId: 'create' }
  expect(await phone.get('commands.status', asked)).toMatchObject({ status: 'succeeded', result: { id: task!.id } })
  // Commands are looked up by device and id together, so one phone can't see another's.
  await expect(other.get('commands.status', asked)).rejects.toThrow('not_found: Command not found.')
  const same = await other.get<Task>('tasks.create', { projectId, title: 'One', description: '' })
  expect(same.id).not.toBe(task!.id)
})

test('a failure is told again as it was, without another attempt', async () => {
  let attempts = 0
  const run = (): never => {
    attempts += 1
    throw new ServiceError('not_found', 'Task x not found')
  }
  const first = await executeCommand(command, () => run)
  // The failure is recorded with the command, so the second call reads it back and `attempts`
  // stays at 1.
  expect(first).toEqual({ ok: false, error: { code: 'not_found', message: 'Task x not found' } })
  expect(await executeCommand(command, () => run)).toEqual(first)
  expect(attempts).toBe(1)
})

test('what was reached before the end of the core can be asked for after it', async () => {
  let late = (): void => undefined
  // Not awaited, for its promise never settles. The work still runs up to there within this call,
  // so 'abc' is recorded and `late` is set before the database closes.
  executeCommand(command, () => () => {
    checkpointOperation({ commit: 'abc' })
    late = () => checkpointOperation({ commit: 'other' })
    return new Promise(() => undefined)
  }).catch(() => undefined)
  // Closing and opening the database stands for a restart, after which the unfinished command
  // counts as interrupted.
  getDb().close()
  initDb(folder())
  // Work left over from before the restart must not replace 'abc' with 'other'.
  late()
  const state = { status: 'interrupted', result: { commit: 'abc' } }
  expect(commandStatus('phone', 'c')).toMatchObject(state)
  expect(await executeCommand(command, () => () => 'again')).toMatchObject({ error: { code: 'interrupted' }, state })
})

test('work that outlives its command does not change the outcome', async () => {
  let late = (): void => undefined
  await executeCommand(command, () => () => {
    late = () => checkpointOperation('late')
    return 'done'
  })
  late()
  expect(commandStatus('phone', 'c').result).toBe('done')
})

test('outcomes are forgotten after a month', async () => {
  await executeCommand(command, () => () => 'A text that the user may have deleted since')
  // The time is passed in, so no clock has to be moved: after 29 days the record is still there,
  // after 31 it is gone.
  purgeRemoteRecords(getDb(), Date.now() + 29 * 86_400_000)
  expect(commandStatus('phone', 'c').status).toBe('succeeded')
  purgeRemoteRecords(getDb(), Date.now() + 31 * 86_400_000)
  expect(() => commandStatus('phone', 'c')).toThrow('Command not found.')
})

test('parameters are the same however they are written', () => {
  const hash = (params: object): string => paramsHash('op', params)
  const picture = (text: string) => ({ data: new UploadReference(transferHash(Buffer.from(text)), text.length) })
  // Both sides become `{"a":null,"b":[1,{"Z":2,"ä":1}]}` within the hashed text: Z sorts before ä
  // by code unit, null stays, and the undefined `c` is left out.
  expect(hash({ b: [1, { ä: 1, Z: 2 }], a: null })).toBe(hash({ a: null, b: [1, { Z: 2, ä: 1 }], c: undefined }))
  // Both pictures are one byte long, so only their digests tell them apart.
  expect(hash(picture('a'))).not.toBe(hash(picture('b')))
  // Stored commands outlive the application's version.
  expect(hash(picture('a'))).toBe('e01683a50a8a1da33bd663e79602dabe69bb3833e7786ca08b5a6f3a757d696d')
  expect(hash({})).toBe('2225d6c46fa3b7fc5243959225dffe714118e39a9f4920ef75f8a4ec7db4e24b')
})
