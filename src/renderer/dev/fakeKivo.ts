/*
 * Implements KivoApi in the page's memory, so the views can run with no core behind them. The
 * factory seeds a project list and a task map, and its handlers close over both for as long as the
 * page stands. Task edits pass through one helper that stores a fresh copy and then emits it on a
 * channel, whose subscribe function the views get under on. Answers with no state behind them come
 * from fixtures, while chat, accounts, hosted models, MCP servers and phones come from fakes of
 * their own.
 */
import type { KivoApi } from '../../shared/api.ts'
import { forEachProgram } from '../../shared/programs/index.ts'
import { DEFAULT_SETTINGS } from '../../shared/settings.ts'
import type { Project, SubscriptionUsage, Task } from '../../shared/types.ts'
import { fakeAccounts } from './accounts.ts'
import { channel } from './channel.ts'
import { diff, document, documents, models, projects, repos, restorePreview, tasks } from './data.ts'
import { createFakeChat } from './fakeChat.ts'
import { fakeOpenRouter } from './hosted.ts'
import { fakeMcp } from './mcp.ts'
import { fakeRemoteAccess } from './phones.ts'
import { eventsOf, runsOf } from './runs.ts'

const HOUR = 3_600_000

/**
 * For events that are not emitted here: the listener is dropped, and the caller still gets an
 * unsubscribe function to call.
 */
const silent = (): (() => void) => () => undefined

/** Answers as the core would, from memory, for work on the views. */
export function createFakeKivo({ empty }: { readonly empty: boolean }): KivoApi {
  // Replaced by a new array at each change and not edited in place, so a list handed out earlier
  // stays as it was. Of the data used here, empty mode clears projects and tasks; repos,
  // documents, models and diffs are the same in both modes.
  let listed: readonly Project[] = empty ? [] : projects
  const known = new Map<string, Task>(empty ? [] : tasks.map((task) => [task.id, task]))
  const taskChanged = channel<Task>()
  const taskRemoved = channel<{ id: string; projectId: string }>()
  // Shared with fakeAccounts, so whatever it emits here reaches the same listeners as the echo
  // from terminal.write.
  const terminalData = channel<{ id: string; data: string }>()
  const chat = createFakeChat()
  const deployOutput = channel<{ projectId: string; repoPath: string; data: string }>()

  // Guards the handlers that need an existing task. The throw becomes a rejected promise inside
  // the async ones.
  const find = (id: string): Task => {
    const task = known.get(id)
    if (!task) throw new Error(`Task ${id} not found`)
    return task
  }
  // Stores the merged copy before it emits, so a listener that asks for the task again gets the
  // new one. updatedAt comes after the patch and wins over a value in it. Setting an existing key
  // keeps its place in the map, so edits do not reorder the list.
  const change = (id: string, patch: Partial<Task>): Task => {
    const task = { ...find(id), ...patch, updatedAt: Date.now() }
    known.set(id, task)
    taskChanged.emit(task)
    return task
  }
  // With an empty patch this is a lookup that throws on an unknown id; setHidden and setScanDepth
  // read the current settings that way before they write. No event goes out, so a caller learns of
  // the change from the returned project or a new list.
  const changeProject = (id: string, patch: Partial<Project>): Project => {
    listed = listed.map((project) => (project.id === id ? { ...project, ...patch } : project))
    const project = listed.find((candidate) => candidate.id === id)
    if (!project) throw new Error(`Project ${id} not found`)
    return project
  }
  // Being a call, it can sit on the right of ??, where a throw statement cannot.
  const missing = (): Promise<never> => Promise.reject(new Error('This part of the core is not played here.'))

  return {
    openrouter: fakeOpenRouter(empty),
    mcp: fakeMcp(empty),
    subscriptions: fakeAccounts(empty, terminalData),
    backup: {
      create: async () => ({ path: '/Users/mara/Documents/kivo.tar.gz', sizeBytes: 50_331_648, createdAt: Date.now() }),
      pickRestore: async () => restorePreview,
      applyRestore: missing,
      cancelRestore: async () => undefined,
      dataPath: async () => '/Users/mara/Library/Application Support/kivo',
    },
    workers: {
      get: async () => DEFAULT_SETTINGS.agents.workers,
      // Echoes the roster and stores nothing, so a later get still returns the defaults.
      // roleDefaults and keepAwake work the same way.
      set: async (roster) => roster,
      onChanged: silent,
    },
    roleDefaults: {
      get: async () => DEFAULT_SETTINGS.agents,
      set: async (defaults) => defaults,
      onChanged: silent,
    },
    remoteAccess: fakeRemoteAccess(empty),
    projects: {
      list: async () => listed,
      create: async () => {
        const project = projects[0]
        if (project && !listed.includes(project)) listed = [...listed, project]
        return project ?? null
      },
      update: async (id, patch) => changeProject(id, patch),
      remove: async (id) => {
        listed = listed.filter((project) => project.id !== id)
      },
      context: async () => ({ claudeMd: '# Notes', agentsMd: null, isGitRepo: false, repos: ['api', 'web'] }),
      // Plain case-sensitive substring match: 'sail' finds all four paths, 'card' one, and an
      // empty query all four.
      searchFiles: async (_id, query) =>
        [
          'src/sailings/list.tsx',
          'src/sailings/card.tsx',
          'api/lib/import/sailings.rb',
          'docs/sailing-rules.md',
        ].filter((path) => path.includes(query)),
    },
    repos: {
      list: async () => repos,
      rescan: async () => repos,
      setHidden: async (id, path, hidden) => {
        const { settings } = changeProject(id, {})
        // Takes the path out first and adds it back only when hiding, so hiding twice leaves one
        // entry. From ['api', 'web'], hiding 'api' gives ['web', 'api'] and showing it gives
        // ['web'].
        const others = (settings.hiddenRepos ?? []).filter((other) => other !== path)
        return changeProject(id, { settings: { ...settings, hiddenRepos: hidden ? [...others, path] : others } })
      },
      // The inner call reads and the outer one writes. The settings are spread in full because
      // changeProject merges just the top level of a project.
      setScanDepth: async (id, repoScanDepth) =>
        changeProject(id, { settings: { ...changeProject(id, {}).settings, repoScanDepth } }),
      status: async (_id, path) => repos.find((repo) => repo.path === path) ?? missing(),
      diff: async () => diff,
      stage: async () => undefined,
      unstage: async () => undefined,
      commit: async () => ({ ok: true, message: 'Committed 2 files' }),
      push: async () => ({ ok: true, message: 'main → origin/main' }),
      deploy: async (projectId, repoPath) => {
        // Forty lines, 60 ms apart: output arrives for about 2.4 seconds before the promise
        // resolves.
        for (let line = 1; line <= 40; line++) {
          deployOutput.emit({ projectId, repoPath, data: `step ${line} of 40 … done\n` })
          await new Promise((resolve) => setTimeout(resolve, 60))
        }
        return { ok: true, message: 'Deployed' }
      },
    },
    documents: {
      list: async () => documents,
      read: async () => document,
      remove: async () => undefined,
      reveal: async () => undefined,
    },
    models: async () => models,
    // The zeros come first and the four entries below replace theirs, so a program without figures
    // here still has an entry. Null stands for a window that is absent: weekly for gemini,
    // five-hour for cursor.
    usage: async () => ({
      ...forEachProgram((provider) => usage(provider, 0, 0, 0, 0)),
      claude: usage('claude', 64, 1.87, 38, 102, { plan: 'Max', accountLabel: 'work' }),
      codex: usage('codex', 81, 0.57, 57, 67, { plan: 'Pro', resets: { available: 2, expiresAt: null } }),
      gemini: { ...usage('gemini', 12, 3.14, 0, 0), weekly: null },
      cursor: { ...usage('cursor', 0, 0, 22, 121), fiveHour: null },
    }),
    keepAwake: {
      get: async () => ({ enabled: false, supported: true, untilFinished: true }),
      set: async (enabled) => ({ enabled, supported: true, untilFinished: false }),
      setUntilFinished: async (untilFinished) => ({ enabled: false, supported: true, untilFinished }),
    },
    chat: chat.requests,
    tasks: {
      list: async (projectId) => [...known.values()].filter((task) => task.projectId === projectId),
      create: async ({ projectId, title, description, mode = 'implement', skipReview = false, direct = false }) => {
        const template = tasks[0] ?? (await missing())
        // The id and the order both read the size before the insertion: with 8 tasks known, the
        // new one is new8 with order -8.
        const id = `new${known.size}`
        // The entry must be in the map first, because change looks the task up and throws if it is
        // absent. change then sets the title and sends the one taskChanged event.
        known.set(id, { ...template, id, projectId, mode, skipReview, direct, description, order: -known.size })
        // An empty title falls back too, to the first 60 characters of the description; ?? would
        // keep the empty one.
        return change(id, { title: title || description.slice(0, 60) })
      },
      update: async (id, patch) => change(id, patch),
      remove: async (id) => {
        // Read before the delete, as the event needs projectId and find would throw afterwards.
        const { projectId } = find(id)
        known.delete(id)
        taskRemoved.emit({ id, projectId })
      },
      move: async (id, column, orderedIds) => {
        // The position in orderedIds becomes the order, and each listed task takes the column:
        // ['b', 'a'] gives b 0 and a 1, with one event per task. An unknown id throws midway and
        // leaves the earlier ones moved.
        for (const [order, other] of orderedIds.entries()) change(other, { order, column })
        return find(id)
      },
      start: async (id) => {
        // No timer moves the task on. It stays running until another call changes it, and
        // meanwhile runsOf leaves its worker run open.
        change(id, { column: 'in_progress', runState: 'running', statusText: 'Orchestrator · reading the task…' })
      },
      cancel: async (id) => {
        change(id, { runState: 'idle', statusText: 'Stopped' })
      },
      requestChanges: async (id) => {
        change(id, {
          column: 'in_progress',
          runState: 'running',
          needsInputKind: null,
          statusText: 'Worker · reading…',
        })
      },
      steer: async () => undefined,
      addAttachments: async (id) => find(id),
      removeAttachment: async (id, attachment) =>
        change(id, { attachments: find(id).attachments.filter((other) => other.id !== attachment) }),
      attachmentData: missing,
      // A null branch, which discard sets, means no changes to show. Otherwise the totals are
      // written by hand and must match the rows: 22 + 31 + 18 + 3 = 74 insertions and 6 + 3 = 9
      // deletions.
      diffSummary: async (id) =>
        find(id).branch === null
          ? { files: [], insertions: 0, deletions: 0, hasChanges: false }
          : {
              files: [
                { path: 'src/search/SearchForm.tsx', insertions: 22, deletions: 6 },
                { path: 'src/search/lastHarbour.ts', insertions: 31, deletions: 0 },
                { path: 'src/search/lastHarbour.test.ts', insertions: 18, deletions: 0 },
                { path: 'src/session/signOut.ts', insertions: 3, deletions: 3 },
              ],
              insertions: 74,
              deletions: 9,
              hasChanges: true,
              unchecked: true,
              results: [
                { path: 'models/harbours.onnx' },
                { path: 'reports/figures', files: 12 },
                { path: 'data/tides.parquet', place: `.kivo/results/${id}/data/tides.parquet` },
                { path: '.cache/tiles', left: 'hidden' },
              ],
            },
      diff: async () => diff,
      apply: async (id) => {
        // The commit appears in the stored task, in its status text and in the answer; keep the
        // three equal.
        change(id, {
          column: 'done',
          runState: 'idle',
          appliedCommit: '4b1d9c0',
          statusText: 'Applied to main as 4b1d9c0',
        })
        return { ok: true, commit: '4b1d9c0' }
      },
      // A failed task reports conflicts with main and the others report none, so the run state
      // decides which view appears.
      conflicts: async (id) => ({
        withMain: find(id).runState === 'failed' ? ['api/lib/refunds.rb', 'api/spec/refunds_spec.rb'] : [],
        inWorktree: [],
      }),
      copyToMain: async () => ({ ok: true, conflicts: [] }),
      resolveConflicts: async () => ({ conflicts: ['api/lib/refunds.rb'] }),
      discard: async (id) => {
        change(id, { column: 'backlog', runState: 'idle', branch: null, worktreePath: null, statusText: null })
      },
      runs: async (id) => runsOf(find(id)),
      events: async (runId) => eventsOf(runId),
    },
    terminal: {
      ensure: async () => PROMPT,
      kill: async () => undefined,
      // Echoes input without running it. A lone carriage return gives a new line and a prompt; a
      // longer chunk that contains one is echoed unchanged.
      write: (id, data) => terminalData.emit({ id, data: data === '\r' ? `\r\n${PROMPT}` : data }),
      resize: () => undefined,
    },
    on: {
      ...chat.events,
      taskChanged: taskChanged.subscribe,
      taskRemoved: taskRemoved.subscribe,
      runEvent: silent,
      runChanged: silent,
      terminalData: terminalData.subscribe,
      terminalExit: silent,
      deployOutput: deployOutput.subscribe,
      keepAwakeChanged: silent,
    },
  }
}

/**
 * Declared below its users, which works because the handlers read it when called, after the module
 * has loaded.
 */
const PROMPT = '\x1b[90m~/code/ferry-booking\x1b[0m \x1b[32mmain\x1b[0m \x1b[34m❯\x1b[0m '

/**
 * Resets are given in hours from now: 1.87 becomes 6,732,000 ms, about 1 h 52 min. They are worked
 * out again at each call, so the time left does not shrink between fetches. more is spread last
 * and can replace any field.
 */
function usage(
  provider: SubscriptionUsage['provider'],
  fiveHour: number,
  fiveHourReset: number,
  weekly: number,
  weeklyReset: number,
  more: Partial<SubscriptionUsage> = {},
): SubscriptionUsage {
  return {
    provider,
    status: 'ok',
    fiveHour: { usedPercent: fiveHour, resetsAt: Date.now() + fiveHourReset * HOUR },
    weekly: { usedPercent: weekly, resetsAt: Date.now() + weeklyReset * HOUR },
    fetchedAt: Date.now(),
    ...more,
  }
}
