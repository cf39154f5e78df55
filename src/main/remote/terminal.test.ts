/*
 * Runs real shells behind a paired phone and records what the sender is asked to deliver. Input
 * goes through the phone's commands, while output comes back later as events, gathered for a
 * moment and cut into pieces, so the tests poll for it. The sender and the map of shells are
 * module state shared by the tests, which is why shells are ended after each one. Covered are the
 * switch in the settings, order and size of messages, a line that breaks, silent endings and the
 * bounds between phones and projects.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { type PairedPhone, pairPhone } from '../../../tests/support/remote.ts'
import { makeFolder } from '../../../tests/support/repos.ts'
import type { Project } from '../../shared/types.ts'
import { hasTerminal, killAllTerminals, terminalsEnded } from '../terminal/terminals.ts'
import { localRevoke } from './revocation.ts'
import { saveSettings } from './settings.ts'
import { type OpenedTerminal, setRemoteTerminalSender } from './terminal.ts'

useDatabase()
// Killing only starts the end of a shell. Waiting for it keeps late events out of the next test.
afterEach(async () => {
  killAllTerminals()
  await terminalsEnded()
})

const ON = { enabled: true, terminal: true, relay: 'default', customUrl: null }
const SIZE = { cols: 80, rows: 24 }

interface Sent {
  readonly name: string
  readonly data: { readonly terminalId: string; readonly data?: string; readonly code?: number }
}

/** A phone with an open shell, and a line to it that can be cut. */
async function openShell() {
  vi.stubEnv('SHELL', '/bin/sh')
  saveSettings(ON)
  const project = newProject(makeFolder())
  const phone = pairPhone()
  const sent: Sent[] = []
  const line = { connected: true }
  // Set before the shell is opened, because output for a phone without a session is dropped
  // instead of kept.
  setRemoteTerminalSender({
    // Read anew at each call, so a test cuts the line by changing the field.
    hasSession: () => line.connected,
    // The new length of the array is above zero, so each event counts as delivered. An answer of
    // false would make the sender's side drop what is still pending.
    event: async (_id, name, data) => sent.push({ name, data } as Sent) > 0,
  })
  const terminal = await open(phone, project)
  const type = (data: string): Promise<unknown> =>
    phone.get('terminal.write', { projectId: project.id, terminalId: terminal.terminalId, data })
  const text = (): string => sent.map(({ data }) => data.data ?? '').join('')
  return { project, phone, sent, line, terminal, type, text }
}

function open(phone: PairedPhone, { id: projectId }: Project): Promise<OpenedTerminal> {
  return phone.get('terminal.open', { projectId, ...SIZE })
}

test('without the switch in the settings there is no terminal', async () => {
  const { id: projectId } = newProject(makeFolder())
  const refused = { error: { code: 'terminal_disabled' } }
  // Nothing has been saved yet, so this covers the settings as they come. The second case has
  // remote access on and only the terminal off: both are needed.
  expect(await pairPhone().ask('terminal.open', { projectId, ...SIZE })).toMatchObject(refused)
  saveSettings({ ...ON, terminal: false })
  expect(await pairPhone().ask('terminal.open', { projectId, ...SIZE })).toMatchObject(refused)
})

test('what a phone types arrives in order, and it hears what the shell prints and how it ends', async () => {
  const { type, text, sent, terminal, project, phone } = await openShell()
  // The terminal may echo what is typed, but the sum is worked out only by the shell. Finding a 2
  // therefore proves that the line was run. Quotes inside the commands of later tests serve the
  // same end.
  const letters = 'echo the quick brown $((1+1)) foxes\n'
  // All writes start at once, one character each, without waiting for the answers. A single swap
  // would spoil the command.
  await Promise.all(letters.split('').map(type))
  await vi.waitFor(() => expect(text()).toContain('the quick brown 2 foxes'), PATIENCE)
  await type('exit 3\n')
  const end = { name: 'terminal.exit', data: { terminalId: terminal.terminalId, code: 3 } }
  // The exit is sent only when no output is pending, so it must be the last event.
  await vi.waitFor(() => expect(sent.at(-1)).toEqual(end), PATIENCE)
  await expect(type('x')).rejects.toThrow('not_found: Terminal is not running.')
  // The id is the same as before, as it is made of phone and project, but the shell behind it is
  // new and has an empty scrollback.
  expect(await open(phone, project)).toMatchObject({ created: true, buffer: '' })
})

test('bytes that grow sixfold on their way still fit into their messages', async () => {
  const { type, text, sent } = await openShell()
  // A zero byte becomes six characters in JSON. A full piece of 32,768 would take 196,610 bytes
  // with its quotes, so it is cut to 25,599 characters, which take 153,596 and fit into 153,600.
  // The whole output stays below the limit for pending text, so no zero may be missing.
  await type('head -c 100000 /dev/zero; echo end of "zeros"\n')
  await vi.waitFor(() => expect(text()).toContain('end of zeros'), PATIENCE)
  expect(text().match(/\0/g)).toHaveLength(100_000)
  const sizes = sent.map(({ data }) => JSON.stringify(data).length)
  // Leaves some room above the limit of a piece for the terminal's id and the keys around it.
  expect(Math.max(...sizes)).toBeLessThan(160_000)
})

test('a phone that was away finds the end of what was printed meanwhile, and gets nothing twice', async () => {
  const { type, text, line, phone, project } = await openShell()
  line.connected = false
  await type('echo while "away"\n')
  // With the line cut, the output never becomes pending. Opening again is the only way to it,
  // through the scrollback.
  await vi.waitFor(async () => expect((await open(phone, project)).buffer).toContain('while away'), PATIENCE)
  line.connected = true
  await type('echo "back" again\n')
  await vi.waitFor(() => expect(text()).toContain('back again'), PATIENCE)
  expect(text()).not.toContain('while away')
  await type('echo not "sent" yet\n')
  // Opening again replaces the binding and stops its timer, so text that was still pending is not
  // sent as well: it already stands in the returned buffer.
  const buffer = await vi.waitFor(async () => {
    const opened = await open(phone, project)
    expect(opened).toMatchObject({ created: false, buffer: expect.stringContaining('not sent yet') as string })
    return opened.buffer
  }, PATIENCE)
  // Later output must still flow through the new binding. Once it has come, a second copy of the
  // earlier text would have come too, so the count below is final.
  await type('echo "and" on\n')
  await vi.waitFor(() => expect(text()).toContain('and on'), PATIENCE)
  expect((buffer + text()).match(/not sent yet/g)).toHaveLength(1)
})

test.each<[string, (phone: PairedPhone) => unknown]>([
  ['the switch is turned off', () => saveSettings({ ...ON, terminal: false })],
  ['the phone is removed', ({ id }) => localRevoke(id)],
])('when %s, its shells end without a word', async (_what, change) => {
  const { phone, terminal, sent } = await openShell()
  change(phone)
  // The shell counts as gone at once, while its process may take longer. Only after waiting for
  // that can a missing exit event mean that none was sent.
  expect(hasTerminal(terminal.terminalId)).toBe(false)
  await terminalsEnded()
  expect(sent.filter(({ name }) => name === 'terminal.exit')).toEqual([])
})

test("a phone can't type into the shell of another, nor of another project", async () => {
  const { phone, terminal, project } = await openShell()
  const { terminalId } = terminal
  const foreign = { ok: false, error: { code: 'forbidden', message: 'Terminal belongs to another device or project.' } }
  const write = { terminalId, data: 'exit\n' }
  expect(await pairPhone().ask('terminal.write', { ...write, projectId: project.id })).toEqual(foreign)
  expect(await phone.ask('terminal.write', { ...write, projectId: newProject().id })).toEqual(foreign)
  // An id that was not made for a phone gets the same refusal, so the answer does not tell whether
  // such a terminal exists.
  expect(await phone.ask('terminal.close', { terminalId: 'worktree:x', projectId: project.id })).toEqual(foreign)
})
