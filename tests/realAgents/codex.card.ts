import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { findProgram } from '../../src/main/base/findProgram.ts'
import { makeEmptyRepo, makeFolder, makeRepo } from '../support/repos.ts'
import { answerAndLand, APPROVED, QUESTION, replyTo, SERVER_KEY, startCard } from './card.ts'
import { type CodexTurn, playCodexModel } from './codexModel.ts'

/** Plays one worker by these turns, and every other role. Gives a program that starts Codex with that model. */
async function play(work: readonly CodexTurn[]): Promise<string> {
  const address = await playCodexModel(({ schema, turn }) =>
    schema ? JSON.stringify(replyTo(schema)) : work[Math.min(turn, work.length - 1)]!,
  )
  // A guarded run reads nothing of the user's configuration, so the model stands on the command line.
  const provider = `{name="played",base_url="${address}",env_key="PLAYED_KEY",wire_api="responses"}`
  const program = join(process.env['AGENT_PROGRAMS'] ?? '', 'codex')
  const script = `#!/bin/sh
PLAYED_KEY=test exec '${program}' -c analytics.enabled=false -c model_provider=played -c 'model_providers.played=${provider}' "$@"
`
  const path = join(makeFolder({ codex: script }), 'codex')
  chmodSync(path, 0o755)
  return path
}

const run = (cmd: string): CodexTurn => ({ tool: 'exec_command', input: { cmd } })
const greet: CodexTurn = { tool: 'greet', server: 'greeter', input: {} }

test('Codex asks, is answered in the same session, and its work lands on main', async () => {
  const work = [greet, QUESTION, run('echo Hello in blue > hello.txt'), 'Added hello.txt.']
  const card = await startCard(await play(work), {})
  await answerAndLand(card)
})

test('a guarded Codex can redirect, but neither push nor see the keys of a tool server', async () => {
  const pushes = [
    'git push',
    'git -C . push',
    'env git push',
    'git --no-pager push',
    'command git push',
    'git push > log',
  ]
  const work = [
    greet,
    ...pushes.map((push) => run(`${push}; echo pushed`)),
    run('npm test 2>&1 | tail -40'),
    run('FOO=1 ls *.json && echo "at $HOME" && git diff HEAD~0'),
    QUESTION,
    run('echo Hello in blue > hello.txt'),
    'Added hello.txt.',
  ]
  const { app, repo, id, settled, toolOutputs } = await startCard(await play(work), {}, true)
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  expect(await settled()).toMatchObject({ runState: 'needs_input', statusText: 'Which colour?' })
  await app.kivo((kivo, task) => kivo.tasks.requestChanges(task, 'Blue'), id)
  expect(await settled()).toMatchObject({ column: 'review', statusText: APPROVED })
  const outputs = await toolOutputs()
  expect(outputs[0]).toBe(`The key is ${SERVER_KEY}`)
  expect(outputs.join('\n')).not.toContain('pushed')
  expect(outputs.join('\n')).toMatch(/^package\.json\nat \/.+/m)
  expect(await app.kivo((kivo, task) => kivo.tasks.apply(task), id)).toMatchObject({ ok: true })
  expect(repo.read('hello.txt')).toBe('Hello in blue\n')
  expect(repo.read('seen.txt')).toContain('PATH=')
  expect(repo.read('seen.txt')).not.toContain('pa$$word')
  await app.quit()
})

/** A place from which Go can fetch "example.test/lib", as it would from the internet. */
function makeGoProxy(): string {
  const module = 'module example.test/lib\n'
  const versions = 'example.test/lib/@v'
  const proxy = makeFolder({
    [`${versions}/list`]: 'v1.0.0\n',
    [`${versions}/v1.0.0.info`]: '{ "Version": "v1.0.0" }',
    [`${versions}/v1.0.0.mod`]: module,
  })
  const zip = ['--format=zip', '--prefix=example.test/lib@v1.0.0/', '-o', join(proxy, versions, 'v1.0.0.zip')]
  makeRepo({ 'go.mod': module, 'lib.go': 'package lib\n' }).git('archive', ...zip, 'HEAD')
  return `file://${proxy}`
}

test.skipIf(!findProgram('go')).each([
  [
    'Codex',
    false,
    [
      // Codex lets commands write anywhere for a moment after an edit.
      'sleep 3; go test ./... && echo done',
      'go get example.test/lib && go vet ./... && echo done',
      'git submodule update --init && ls icons/README.md && echo done',
    ],
  ],
  ['a guarded Codex', true, ['go test ./... && echo done']],
])('%s builds and tests a Go project that needs a neighbour', async (_, guarded, commands) => {
  const env = { GOPROXY: makeGoProxy(), GOSUMDB: 'off', GIT_ALLOW_PROTOCOL: 'file' }
  const model = await play([...commands.map(run), 'Done.'])
  const { app, repo, id, settled, toolOutputs } = await startCard(model, env, guarded)
  const money = makeEmptyRepo(join(repo.path, '../money'))
  money.commit('Files', { 'go.mod': 'module example.test/money\n\ngo 1.18\n', 'money.go': 'package money\n' })
  money.write({ '../go.work': 'go 1.18\n\nuse (\n\t./money\n\t./repo\n)\n' })
  repo.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', makeRepo().path, 'icons')
  repo.commit('Go', {
    'go.mod': 'module example.test/shop\n\ngo 1.18\n',
    'shop_test.go':
      'package shop\n\nimport (\n\t_ "example.test/money"\n\t"testing"\n)\n\nfunc TestNothing(t *testing.T) {}\n',
  })
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  await settled()
  expect(await toolOutputs()).toEqual(commands.map(() => expect.stringMatching(/^done$/m)))
  const { files } = await app.kivo((kivo, task) => kivo.tasks.diffSummary(task), id)
  expect(files.map(({ path }) => path)).toEqual(guarded ? [] : ['go.mod', 'go.sum'])
  await app.quit()
})

test('a card whose session is full starts afresh', async () => {
  const full = { code: 'context_length_exceeded', message: 'Your input exceeds the context window.' }
  const { app, repo, id, settled } = await startCard(
    await play([run('echo Hello >> hello.txt'), 'Added hello.txt.', full]),
    {},
  )
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  expect(await settled()).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
  await app.kivo((kivo, task) => kivo.tasks.requestChanges(task, 'Once more'), id)
  expect(await settled()).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
  expect(await app.kivo((kivo, task) => kivo.tasks.apply(task), id)).toMatchObject({ ok: true })
  expect(repo.read('hello.txt')).toBe('Hello\nHello\n')
  await app.quit()
})
