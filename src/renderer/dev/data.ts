/*
 * Holds the sample projects, tasks, repositories, diff, documents and models, and the preview of a
 * backup restore. Builders supply complete records, and the lists override single fields. The
 * module keeps one counter, which numbers tasks in the order they are built, so their place in the
 * list decides their ids. The lists must fit together: tasks name repositories, a document is tied
 * to the task that wrote it, and the chat data finds tasks by title. Times are fixed when the
 * module loads.
 */
import { DEFAULT_SETTINGS } from '../../shared/settings.ts'
import type {
  DocumentEntry,
  ModelOption,
  Project,
  RepoFile,
  RepoStatus,
  RestorePreview,
  Task,
} from '../../shared/types.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/**
 * Takes milliseconds and gives the moment that long before now; a negative value gives a moment in
 * the future. Each call reads the clock, so two calls with the same age may differ slightly.
 */
export const ago = (time: number): number => Date.now() - time

/**
 * Makes a project that is the given number of days old. The folder comes from the name and not
 * from the id: ferry lives in /Users/mara/code/ferry-booking. All projects share the same
 * repositories and commands. tools/signs has no deploy command, and the verify entry for web puts
 * two commands in one string, parted by a line break.
 */
function project(id: string, name: string, days: number): Project {
  return {
    id,
    name,
    path: `/Users/mara/code/${name}`,
    settings: {
      ...DEFAULT_SETTINGS,
      repos: ['api', 'web', 'tools/signs', 'infra'],
      deployCommands: { api: 'bin/deploy', web: 'npm run deploy', infra: 'make deploy' },
      verifyCommands: { web: 'npm run typecheck\nnpm test' },
    },
    createdAt: ago(days * DAY),
  }
}

/**
 * The ids are what tasks and chat records carry as projectId, ferry by default, so renaming one
 * here would cut those records loose.
 */
export const projects: readonly Project[] = [
  project('ferry', 'ferry-booking', 90),
  project('tide', 'tide-tables', 60),
  project('signs', 'harbour-signs', 40),
  project('crew', 'crew-roster', 20),
  project('notes', 'notes', 10),
]

/**
 * Has to be declared above the task list, because building that list already raises it while the
 * module loads.
 */
let counter = 0

/**
 * Makes an idle task of the ferry project. The counter gives both the id, padded to six digits as
 * in task000001, and the order. Age is the time since the last update, and creation lies an hour
 * before it: an age of 4 minutes means created 64 minutes ago. Fields in the last argument win
 * over the defaults.
 */
function task(title: string, column: Task['column'], age: number, more: Partial<Task> = {}): Task {
  counter++
  return {
    id: `task${String(counter).padStart(6, '0')}`,
    projectId: 'ferry',
    title,
    description: '',
    mode: 'implement',
    documentPath: null,
    column,
    runState: 'idle',
    needsInputKind: null,
    statusText: null,
    order: counter,
    repo: null,
    dispatchPlan: null,
    parentId: null,
    skipReview: false,
    agentGuard: false,
    direct: false,
    branch: null,
    worktreePath: null,
    appliedCommit: null,
    attachments: [],
    createdAt: ago(age + HOUR),
    updatedAt: ago(age),
    ...more,
  }
}

/**
 * Gives the branch and its folder together, so that the two agree. For last-harbour-t8d2mz the
 * branch is kivo/last-harbour-t8d2mz and the folder ends in .kivo/worktrees/last-harbour-t8d2mz.
 * The path is fixed to ferry-booking, so it suits only tasks of that project.
 */
function worktree(branch: string): Partial<Task> {
  return { branch: `kivo/${branch}`, worktreePath: `/Users/mara/code/ferry-booking/.kivo/worktrees/${branch}` }
}

/**
 * Makes a done task whose status text repeats its commit, so both show the same hash. For the
 * generated tasks the hash is counted down from a starting number: the first is e82f719, the
 * second e815466, and all 34 keep seven digits.
 */
function applied(title: string, age: number, repo: string, commit: string): Task {
  return task(title, 'done', age, { repo, appliedCommit: commit, statusText: `Applied to main as ${commit}` })
}

/**
 * Adding or moving an entry renumbers the tasks after it, so refer to tasks by title or another
 * field, not by a written id. The 34 generated entries fill the done column: they take three
 * titles in turn, are 2 to 35 days old, and belong to api for the first title and to web for the
 * others. The last two tasks belong to other projects and replace the default projectId.
 */
export const tasks: readonly Task[] = [
  task('Offer a sailing as a calendar file', 'backlog', 2 * HOUR, {
    description: 'A button on the sailing page. One event per leg, with the quay as its location.',
  }),
  task('Plan: move price rules out of the booking controller', 'backlog', 5 * HOUR, {
    mode: 'plan',
    description:
      'Rules for children, bikes and return tickets are spread over four files. Propose one place and a way to get there.',
  }),
  task('Warn before the session runs out', 'backlog', DAY, {
    description: 'Two minutes before the end, keep the cart.',
    skipReview: true,
  }),
  task('Show the bike deck on the seat map', 'backlog', 3 * DAY, {
    description: 'Same colours as the passenger decks.',
  }),
  task('Let crews mark a sailing as full', 'backlog', 4 * DAY, {
    description: 'One switch in the crew view. The sailing stays visible but cannot be booked.',
  }),
  task('Translate the boarding rules', 'backlog', 6 * DAY),

  task('Refund rules for cancelled return tickets', 'in_progress', 4 * MINUTE, {
    runState: 'needs_input',
    needsInputKind: 'question',
    repo: 'api',
    statusText:
      'Should a half-used return ticket be refunded in full, or only the unused leg? The price sheet says full, the API notes say one leg.',
    ...worktree('refund-rules-k2m9xa'),
  }),
  task('Keep sailings readable offline', 'in_progress', 10_000, {
    runState: 'running',
    repo: 'web',
    description:
      'The list and each sailing must open without a connection. Keep the last seven days, newest first, and say how old the data is.',
    statusText: 'Worker · Edit src/sailings/list.tsx',
    ...worktree('offline-sailings-k3f8zq'),
  }),
  task('Night sailings vanish on the clock-change date', 'in_progress', MINUTE, {
    runState: 'running',
    repo: 'api',
    statusText: 'Reviewer · Sol 6.1 is reviewing…',
    ...worktree('night-sailings-p0v3ct'),
  }),
  task('Fill the demo harbour with sample bookings', 'in_progress', 9 * MINUTE, {
    runState: 'needs_input',
    needsInputKind: 'permission',
    repo: 'api',
    statusText: 'May I run `npm run db:reset`? It empties the local database `ferry_dev` before seeding.',
    ...worktree('demo-harbour-w7n2ls'),
  }),
  task('Upgrade the payment client', 'in_progress', 26 * MINUTE, {
    runState: 'failed',
    repo: 'api',
    statusText: 'Verification failed: 3 of 214 tests, first refund_flow_spec',
    ...worktree('payment-client-b5d1he'),
  }),

  task('Remember the last harbour on this device', 'review', 12 * MINUTE, {
    runState: 'waiting',
    repo: 'web',
    description: 'The search starts at the harbour chosen last. Forget it on sign-out.',
    statusText: 'Reviewer approved: stored per device, cleared on sign-out, covered by tests.',
    ...worktree('last-harbour-t8d2mz'),
  }),
  task('Check the seat map with a screen reader', 'review', 31 * MINUTE, {
    runState: 'waiting',
    repo: 'web',
    statusText: 'No changes needed. All decks are announced with row and seat.',
    ...worktree('seat-map-a11y-c4r6yk'),
  }),
  task('Release notes for 2.4', 'review', HOUR, {
    runState: 'waiting',
    repo: '@workspace',
    statusText: 'Workspace changes are already in place. Reviewer approved: short and complete.',
  }),

  applied('Sort quays by walking distance', 2 * HOUR, 'web', '9f3c2e1'),
  applied('Retry a dropped payment once', 4 * HOUR, 'api', 'c07ab54'),
  applied('Dark map tiles after sunset', DAY, 'web', '51de08b'),
  task('Plan: one search for ferries and buses', 'done', DAY, {
    mode: 'plan',
    documentPath: 'docs/one-search.md',
    statusText: 'Plan saved to docs/one-search.md',
  }),
  ...Array.from({ length: 34 }, (_, at) =>
    applied(
      [
        'Shorter names for the night lines',
        'Keep the scroll position in the sailing list',
        'Print tickets on one page',
      ][at % 3] ?? '',
      (2 + at) * DAY,
      at % 3 === 0 ? 'api' : 'web',
      (0xe82f719 - at * 0x1a2b3).toString(16),
    ),
  ),

  task('Spring tides in the yearly view', 'in_progress', 2 * MINUTE, { projectId: 'tide', runState: 'running' }),
  task('Which font may the signs use?', 'in_progress', 20 * MINUTE, {
    projectId: 'signs',
    runState: 'needs_input',
    needsInputKind: 'question',
    statusText: 'Which of the two licensed fonts may the signs use?',
  }),
]

/**
 * Derives the flags from the two status letters, in which a dot means unchanged and a question
 * mark untracked. M with a dot is staged only; a dot with D is unstaged only. An untracked file
 * has question marks on both sides, so it counts as untracked and unstaged but not as staged.
 */
function file(path: string, index: string, worktree: string): RepoFile {
  return {
    path,
    index,
    worktree,
    staged: index !== '.' && index !== '?',
    unstaged: worktree !== '.',
    untracked: worktree === '?',
    conflicted: false,
  }
}

/**
 * Makes a repository on main, level with origin/main and without changed files. The name is the
 * last part of the path, so tools/signs is called signs. The path itself is the fallback only for
 * the type checker, as split gives at least one part here.
 */
function repo(path: string, more: Partial<RepoStatus> = {}): RepoStatus {
  return {
    path,
    absPath: `/Users/mara/code/ferry-booking/${path}`,
    name: path.split('/').at(-1) ?? path,
    branch: 'main',
    detached: false,
    upstream: 'origin/main',
    ahead: 0,
    behind: 0,
    hasCommits: true,
    hasOrigin: true,
    files: [],
    ...more,
  }
}

/**
 * The paths are the four that the project settings list. Between them they show different states:
 * api has one commit to push and staged, unstaged and untracked files; web has commits on both
 * sides; tools/signs is on another branch with neither upstream nor origin; infra keeps the
 * defaults.
 */
export const repos: readonly RepoStatus[] = [
  repo('api', {
    ahead: 1,
    files: [
      file('lib/import/sailings.rb', 'M', '.'),
      file('spec/import/per_leg_feed_spec.rb', 'A', '.'),
      file('config/feeds.yml', '.', 'M'),
      file('lib/import/legacy_match.rb', '.', 'D'),
      file('tmp/feed-2025-11-25.json', '?', '?'),
    ],
  }),
  repo('web', { ahead: 2, behind: 1 }),
  repo('tools/signs', { branch: 'letters-v2', upstream: null, hasOrigin: false }),
  repo('infra'),
]

/**
 * One patch text with two files and three hunks. An empty context line still begins with one
 * space, which marks it as context, so an editor that trims trailing spaces would damage the
 * patch. A backtick or a dollar sign with a brace would have to be escaped in here.
 */
export const diff = `diff --git a/lib/import/sailings.rb b/lib/import/sailings.rb
index 83db48f..bf2a1c9 100644
--- a/lib/import/sailings.rb
+++ b/lib/import/sailings.rb
@@ -31,9 +31,13 @@ module Import
     def call(feed)
       feed.entries.each do |entry|
-        Sailing.create!(line: entry.line, day: entry.day, departs_at: entry.departs_at, quay: entry.quay)
+        sailing = Sailing.find_or_initialize_by(
+          line: entry.line,
+          day: entry.day,
+          departs_at: entry.departs_at
+        )
+        sailing.legs |= [entry.leg]
+        sailing.save!
       end
     end
 
@@ -52,6 +56,7 @@ module Import
     def report(feed)
       log.info("imported", feed: feed.name, entries: feed.entries.size)
+      log.info("merged", feed: feed.name, legs: merged_legs.size)
     end
diff --git a/src/search/SearchForm.tsx b/src/search/SearchForm.tsx
index 1d0fe11..7c9a332 100644
--- a/src/search/SearchForm.tsx
+++ b/src/search/SearchForm.tsx
@@ -22,7 +22,10 @@ export function SearchForm({ onSearch }: Props) {
   const [harbour, setHarbour] = useState(startHarbour)
 
-  const choose = (id: HarbourId) => setHarbour(id)
+  const choose = (id: HarbourId) => {
+    rememberHarbour(id)
+    setHarbour(id)
+  }
`

/**
 * The first document belongs to the first task that has a documentPath. The other plan task has
 * none yet, so this finds the finished plan, task000018. The path is written in both places and
 * has to stay the same. The second document belongs to no task.
 */
export const documents: readonly DocumentEntry[] = [
  {
    path: 'docs/one-search.md',
    name: 'one-search.md',
    title: 'One search for ferries and buses',
    size: 4210,
    modifiedAt: ago(DAY),
    taskId: tasks.find(({ documentPath }) => documentPath !== null)?.id ?? null,
  },
  {
    path: 'docs/sailing-rules.md',
    name: 'sailing-rules.md',
    title: 'Sailing rules',
    size: 1830,
    modifiedAt: ago(9 * DAY),
    taskId: null,
  },
]

/**
 * The text of docs/one-search.md, with the same title as its entry above. It uses many kinds of
 * Markdown on purpose: bold text, numbered steps, inline code, a table, a checklist, a quote and a
 * link. The backticks are escaped because the text stands in a template literal.
 */
export const document = `# One search for ferries and buses

Passengers look for a way across the water, not for a means of transport. Both timetables meet in **one list**.

## Steps

1. Give both feeds the same shape (\`Departure\`).
2. Sort by arrival, not by departure.
3. Show the walk between quay and stop.

| Feed | Entries a day | Updated |
|---|---|---|
| Ferries | 412 | hourly |
| Buses | 6,180 | every minute |

- [x] Ask the bus company for its feed
- [ ] Decide what happens when a feed is late

> The old search stays for a month, behind a link.

See [the feed format](https://example.org/feeds).
`

/**
 * Several models share a provider, so the provider alone does not tell them apart. The sample
 * messages use the first model by its id, and a task's status text mentions Sol 6.1 by its label.
 */
export const models: readonly ModelOption[] = [
  { provider: 'claude', model: 'claude-opus-5-5', label: 'Opus 5.5' },
  { provider: 'claude', model: 'claude-sonnet-5-5', label: 'Sonnet 5.5' },
  { provider: 'claude', model: 'claude-haiku-5-5', label: 'Haiku 5.5' },
  { provider: 'codex', model: 'gpt-6.1-sol', label: 'Sol 6.1' },
  { provider: 'codex', model: 'gpt-6.1-terra', label: 'Terra 6.1' },
  { provider: 'codex', model: 'gpt-6-luna', label: 'Luna 6' },
  { provider: 'gemini', model: 'gemini-4-neon', label: 'Gemini 4 Neon (High)' },
  { provider: 'cursor', model: 'composer-2.5', label: 'Composer 2.5' },
]

/**
 * Describes a backup from another computer: sameMachine is false, and the warnings say what
 * follows from that. The counts describe the backup, not the lists above, which hold far fewer
 * tasks than 214. The size is exactly 48 MiB, 48 times 1,048,576 bytes.
 */
export const restorePreview: RestorePreview = {
  stagingId: '0123456789abcdef',
  createdAt: ago(30 * DAY),
  appVersion: '2.3.0',
  platform: 'darwin',
  sameMachine: false,
  counts: { projects: 5, tasks: 214, chatMessages: 1862 },
  sizeBytes: 50_331_648,
  warnings: [
    'This backup was made on another computer or by another user. The OpenRouter key and MCP credentials are encrypted for the original computer and may need to be re-entered; subscription logins may need to be repeated.',
    'Remote access pairing cannot be restored on this computer. Paired mobile devices were removed; pair them again after the restore.',
  ],
}
