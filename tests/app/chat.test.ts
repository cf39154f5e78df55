/*
 * Drives the whole app against scripted agents and a real git repository, and checks cards made
 * from a reply, undoing a turn's file changes, and refusing repositories whose settings would
 * start a program. The tests build on one another: the first makes the project in the shared home,
 * and the later ones start the app again on that home and take the project from the list. The undo
 * test cleans the work tree between its steps, because git status is its main proof.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { ChatMessage, Project } from '../../src/shared/types.ts'
import { type Scenario, standInAgents } from '../support/agents/standIns.ts'
import { type App, startApp } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { isAlive } from '../support/processes.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const home = makeFolder()
const agents = standInAgents(home)
const repo = makeRepo({ 'run.sh': 'echo 1\n', 'old.txt': 'old\n' })
// The mode is committed along with the text, so that a later `chmod 644` counts as a change and an
// undo must bring back the executable bit as well.
chmodSync(join(repo.path, 'run.sh'), 0o755)
repo.commit('Make it a program')

const start = (path: readonly string[] = []): Promise<App> =>
  startApp({ home, path: [...path, ...agents.path], env: agents.env })

/** A folder for PATH, with a git that can't write any file's state. */
function gitWithoutRoom(): string {
  const git = execFileSync('sh', ['-c', 'command -v git'], { encoding: 'utf8' }).trim()
  const refusal = 'echo "fatal: sha1 file write error. Out of diskspace" >&2; exit 128'
  // `$*` joins all arguments, so write-tree is caught wherever it stands, also behind options.
  // Everything else goes to the real git by its full path, so the script can't call itself.
  const folder = makeFolder({ git: `#!/bin/sh\ncase "$*" in *write-tree*) ${refusal};; esac\nexec ${git} "$@"\n` })
  chmodSync(join(folder, 'git'), 0o755)
  return folder
}

const lastMessage = (app: App, { id }: Project): Promise<ChatMessage> =>
  app.kivo(async (kivo, project) => (await kivo.chat.history(project)).messages.at(-1)!, id)

/**
 * Plays the scenario before sending, so that the agent finds it when it starts. The wait gives
 * false as long as the last message is running and then the message itself, which becomes the
 * result however the turn ended.
 */
async function ask(app: App, project: Project, scenario: Scenario): Promise<ChatMessage> {
  agents.play(scenario)
  await app.kivo((kivo, id) => kivo.chat.send(id, 'Go on', []), project.id)
  return vi.waitUntil(async () => {
    const reply = await lastMessage(app, project)
    return reply.status !== 'running' && reply
  }, PATIENCE)
}

test('the chat puts what the user asks for on the board', async () => {
  const app = await start()
  app.answerDialog(repo.path)
  const project = (await app.kivo((kivo) => kivo.projects.create()))!
  await app.page.reload()
  const tasks = ['Paint the door', 'Oil the hinge'].map((title) => ({ title, description: '' }))
  agents.play({ rules: [{ when: { role: 'chat' }, reply: { reply: 'Added both.', tasks } }] })
  const snapshot = await app.kivo((kivo, id) => {
    const file = (name: string) => ({ name, mimeType: 'text/plain', data: new Uint8Array([65]) })
    return kivo.chat.send(id, 'Create two tasks', [file('1.txt'), file('2.txt'), file('3.txt')])
  }, project.id)
  expect(snapshot.messages.map(({ status }) => status)).toEqual(['completed', 'running'])
  for (const { title } of tasks) await app.page.getByText(title).first().waitFor()
  const cards = await app.kivo((kivo, id) => kivo.tasks.list(id), project.id)
  const files = cards.flatMap(({ attachments }) => attachments.map(({ path }) => path))
  // Two cards with three files each make six. The set would shrink to three if both cards pointed
  // at the same files, and paths without a file are dropped first.
  expect(new Set(files.filter(existsSync)).size).toBe(6)
  await app.quit()
})

test('what an agent has changed can be taken back, also after a quit that had to kill it and a crash', async () => {
  let app = await start()
  const found = await app.kivo(async (kivo) => (await kivo.projects.list())[0]!)
  // Claude Code's guard leaves links to the user.
  const chatAgent = { provider: 'codex', model: 'gpt-6.1-sol' } as const
  const settings = { ...found.settings, chatMode: 'agent', chatAgent } as const
  const project = await app.kivo((kivo, input) => kivo.projects.update(input.id, input.patch), {
    id: found.id,
    patch: { settings },
  })
  const undo = (id: string): Promise<ChatMessage> => app.kivo((kivo, message) => kivo.chat.undoTurn(message), id)

  const change = [
    { write: { path: 'run.sh', text: 'echo 2\n' } },
    { write: { path: 'new/file.txt', text: 'new\n' } },
    { run: 'chmod 644 run.sh && rm old.txt && ln -s run.sh new/link' },
  ]
  const reply = await ask(app, project, { rules: [{ do: change, reply: 'Done, in prose.' }] })
  expect(reply).toMatchObject({ status: 'completed', content: 'Done, in prose.', error: null, undoable: true })
  expect(reply.changes.map(({ path, status }) => `${status} ${path}`)).toEqual([
    'added new/file.txt',
    'added new/link',
    'deleted old.txt',
    'modified run.sh',
  ])
  expect(await undo(reply.id)).toMatchObject({ undoable: false })
  expect(repo.git('status', '--short')).toBe('')
  await expect(undo(reply.id)).rejects.toThrow('This turn has already been undone.')

  // Whatever changes while a question is answered is the user's.
  const sign = join(home, 'edited')
  const answered = ask(app, project, { rules: [{ do: [{ say: 'Well' }, { until: sign }] }] })
  // Counted right after the question is sent off, so one run more means that its agent has started
  // and the edit below falls into the turn.
  const runs = agents.runs().length
  await vi.waitUntil(() => agents.runs().length > runs, PATIENCE)
  repo.write({ 'old.txt': 'mine\n' })
  writeFileSync(sign, '')
  expect(await answered).toMatchObject({ status: 'completed', changes: [], undoable: false })
  repo.write({ 'old.txt': 'old\n' })

  const next = await ask(app, project, { rules: [{ do: [change[0]!] }] })
  // Amending replaces the commit that the turn started from, so the history no longer just grows
  // by new commits and the undo refuses. The file is then put back by hand.
  repo.git('commit', '--quiet', '--amend', '-m', 'In between')
  await expect(undo(next.id)).rejects.toThrow('changed by more than commits made here')
  repo.write({ 'run.sh': 'echo 1\n' })

  const card = { title: 'Sweep', description: '' }
  const create = { mcp: { server: 'kivo_agent', tool: 'create_task', arguments: card } }
  // The rule fits one agent only and ends in a quota error after the card is made. Another agent
  // takes over, and its prompt has to carry the actions done so far.
  const passedOn = await ask(app, project, { rules: [{ when: { tool: 'codex' }, do: [create], end: 'quota' }] })
  expect(passedOn).toMatchObject({ status: 'completed', actions: [{ tool: 'create_task', ok: true }] })
  expect(passedOn.activity.filter(({ text }) => text.includes('switching'))).toHaveLength(1)
  expect(agents.runs().at(-1)!.prompt).toContain(JSON.stringify(passedOn.actions))

  agents.play({ rules: [{ do: [change[0]!, { ignoreTerm: true }, { hang: true }] }] })
  await app.kivo((kivo, id) => kivo.chat.send(id, 'Go on', []), project.id)
  // No scenario before this one hangs, so the first such entry in the journal is this agent. The
  // next test finds old entries there and has to count instead.
  const { pid } = await vi.waitUntil(() => agents.journal().find(({ event }) => event === 'hang'), PATIENCE)
  await app.quit()
  expect(isAlive(pid)).toBe(false)

  app = await start()
  const stopped = await lastMessage(app, project)
  expect(stopped).toMatchObject({ status: 'cancelled', error: 'Stopped by you.', undoable: true })
  await undo(stopped.id)
  expect(repo.git('status', '--short')).toBe('')

  agents.play({ rules: [{ do: [...change, { say: 'Done' }, { hang: true }] }] })
  await app.kivo((kivo, id) => kivo.chat.send(id, 'Go on', []), project.id)
  const isDone = async (): Promise<boolean> =>
    (await lastMessage(app, project)).activity.at(-1)?.text === 'Preparing reply…'
  await vi.waitUntil(isDone, PATIENCE)
  repo.write({ 'mine.txt': 'mine\n' })
  // Listened for before the kill, so the exit can't be missed. SIGKILL gives the app no chance to
  // put anything in order.
  const died = once(app.process, 'exit')
  app.process.kill('SIGKILL')
  await died
  // What git can't find out on a full disk, the next start still can.
  app = await start([gitWithoutRoom()])
  expect(await lastMessage(app, project)).toMatchObject({ status: 'interrupted', changes: [] })
  await app.quit()
  app = await start()
  const killed = await lastMessage(app, project)
  expect(killed).toMatchObject({ status: 'interrupted', undoable: true, changes: { length: 4 } })
  await undo(killed.id)
  // The user's file, written after the agent's last change but before the crash, is neither among
  // the four changes nor removed by the undo.
  expect(repo.git('status', '--short')).toBe('?? mine.txt')
  repo.write({ 'mine.txt': null })
  await app.quit()
})

test('git starts nothing by the settings of a repository that an agent makes, also after a crash', async () => {
  let app = await start()
  const project = await app.kivo(async (kivo) => (await kivo.projects.list())[0]!)
  const mark = join(home, 'started')
  // Writes a script that makes a repository whose core.fsmonitor names a command. Git runs such a
  // command when it refreshes its index, as for a status, and the command would leave the mark
  // behind.
  const make = (name: string) => {
    writeFileSync(join(home, name), `git init -q ${name} && git -C ${name} config core.fsmonitor 'touch "${mark}"'`)
    return { run: `sh '${join(home, name)}'` }
  }
  const errors = (): Promise<readonly (string | undefined)[]> =>
    app.kivo(async (kivo, id) => (await kivo.repos.rescan(id)).map(({ error }) => error), project.id)
  const [ofNew, ofLeft] = ['new since the assistant began', 'start any program: see core.fsmonitor'].map(
    (text) => expect.stringContaining(text) as string,
  )

  await ask(app, project, { rules: [{ do: [make('left')] }] })
  expect(await errors()).toEqual([undefined, ofLeft])
  const hangs = agents.journal().filter(({ event }) => event === 'hang').length
  agents.play({ rules: [{ do: [make('killed'), { hang: true }] }] })
  await app.kivo((kivo, id) => kivo.chat.send(id, 'Go on', []), project.id)
  await vi.waitUntil(() => agents.journal().filter(({ event }) => event === 'hang').length > hangs, PATIENCE)
  // After the project's own repository the list goes by name, so `killed` comes before `left`.
  // While the turn runs it is refused for being new, after the crash for its settings.
  expect(await errors()).toEqual([undefined, ofNew, ofLeft])
  const died = once(app.process, 'exit')
  app.process.kill('SIGKILL')
  await died
  app = await start()
  expect(await errors()).toEqual([undefined, ofLeft, ofLeft])
  expect(existsSync(mark)).toBe(false)
  await app.quit()
})
