import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { newProject, useDatabase } from '../../../../tests/support/database.ts'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { reserve } from '../../openrouter/ledger.ts'
import { agentModeAvailability } from './availability.ts'

useDatabase()

test('the installed tools are asked once, however much hosted models are used, and again for other agents', async () => {
  const folder = makeFolder({ claude: '#!/bin/sh\necho asked >> "$0.log"; echo 2.1.9\n' })
  chmodSync(join(folder, 'claude'), 0o755)
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
  const timesAsked = (): number => readFileSync(join(folder, 'claude.log'), 'utf8').split('\n').length - 1

  const project = newProject()
  expect(await agentModeAvailability(project)).toEqual({ available: true })
  reserve('maker/model', 'key', 1)
  expect(await agentModeAvailability(project)).toEqual({ available: true })
  expect(timesAsked()).toBe(1)

  const chatAgent = { provider: 'claude', model: 'another', label: 'Another' } as const
  await agentModeAvailability({ ...project, settings: { ...project.settings, chatAgent } })
  expect(timesAsked()).toBe(2)
})
