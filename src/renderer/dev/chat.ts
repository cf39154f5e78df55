/*
 * Builds the sample chat of the ferry project: messages, conversations, approvals and schedules.
 * Small builders fill in complete records with defaults, and the lists below override just what
 * makes an entry special. The records point at one another by id, so an id changed in one list has
 * to be changed wherever another list names it. Task ids are looked up by title in data.ts. Times
 * are worked out once, when the module loads, and do not move on afterwards. The message and
 * schedule builders are exported because the running fake chat makes new records with them.
 */
import type { ApprovalAction, ChatApproval, ChatConversation, ChatMessage, ChatSchedule } from '../../shared/types.ts'
import { ago, tasks } from './data.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/**
 * Task ids follow from the order of the task list, so tasks are found by title and the links
 * survive a reordering. The first match counts: several tasks are called "Print tickets on one
 * page", and the earliest, task000021, is taken. A title that matches nothing gives 'gone', an id
 * no task has.
 */
const taskNamed = (title: string): string => tasks.find((task) => task.title === title)?.id ?? 'gone'

/**
 * Shared by all calls of message for as long as the module lives. The sample data uses up 1 to 16,
 * so the first message sent later becomes message17.
 */
let sequence = 0

/**
 * Makes a finished message in the ferry project, with age counted in milliseconds before now. The
 * extra fields are spread last and may replace any default, the id and the sequence included.
 * Callers working for another project must set projectId themselves, as the fake chat does.
 */
export function message(
  conversationId: string,
  role: ChatMessage['role'],
  age: number,
  content: string,
  more: Partial<ChatMessage> = {},
): ChatMessage {
  // Raised before use, so ids start at message1 and the id and sequence of a new message carry the
  // same number.
  sequence++
  return {
    id: `message${sequence}`,
    projectId: 'ferry',
    conversationId,
    sequence,
    role,
    content,
    attachments: [],
    status: 'completed',
    provider: 'claude',
    model: 'claude-opus-5-5',
    createdAt: ago(age),
    updatedAt: ago(age),
    activity: [],
    createdTaskIds: [],
    error: null,
    revision: 0,
    source: 'user',
    scheduleId: null,
    approvalId: null,
    mode: 'agent',
    actions: [],
    changes: [],
    changesTruncated: false,
    undoable: false,
    undoneAt: null,
    undoneFolder: null,
    ...more,
  }
}

/**
 * Turns plain lines into activity entries. A line containing the word "failed" becomes an error
 * and any other a tool step, so the wording decides the kind: "1 test failed: the total is 41.50,
 * not 42" is an error, "All 31 tests pass" is not.
 */
function activity(...texts: readonly string[]): ChatMessage['activity'] {
  // Entries lie one second apart, starting a day ago, which keeps their times in list order: the
  // sixth line gets that start plus 5000 ms.
  return texts.map((text, at) => ({
    kind: text.includes('failed') ? 'error' : 'tool',
    text,
    ts: ago(DAY) + at * 1000,
  }))
}

const IMPORT = 'import'
const PRICES = 'prices'
const PACKAGES = 'packages'

/**
 * Has a name of its own because the push approval refers to its id. Being built before the list,
 * it is message1 although it answers a message with a higher number.
 */
const importFix = message(
  IMPORT,
  'assistant',
  7 * MINUTE,
  'The harbour feed now sends each sailing **once per leg**. The import now matches on line, day and departure before it adds one.',
  {
    actions: [
      {
        ts: ago(8 * MINUTE),
        tool: 'create_task',
        ok: true,
        summary: 'Created a task for the 312 doubled rows',
        taskId: taskNamed('Night sailings vanish on the clock-change date'),
      },
    ],
    changes: [{ repo: 'api', path: 'lib/import/sailings.rb', status: 'modified' }],
    undoable: true,
  },
)

/**
 * Named for the same reason: approvals point at this message unless they say otherwise. It is the
 * second one built and so has the id message2.
 */
const weekly = message(
  PACKAGES,
  'assistant',
  HOUR,
  'I can look after the packages every Monday. Nothing runs before you agree.',
)

/**
 * The order here is the order of the talk, and the position in this array later replaces each
 * sequence number. Entries of one conversation therefore have to stand in the order they were
 * said. The array holds 16 messages, which gives the sequences 0 to 15, all below the 17 of the
 * first message sent afterwards. The messages cover the running, completed, failed and cancelled
 * states, and the sources user, schedule, follow_up and watch.
 */
const written: readonly ChatMessage[] = [
  message(IMPORT, 'user', 12 * MINUTE, 'Some sailings show up twice after the night import. Find out why and fix it.'),
  importFix,
  message(IMPORT, 'user', MINUTE, 'Good. Meanwhile, check whether the bus feed has the same problem.'),
  message(IMPORT, 'assistant', MINUTE, '', {
    status: 'running',
    activity: activity('Read api/lib/import/sailings.rb', 'Read api/lib/import/buses.rb'),
  }),

  message(PRICES, 'user', 2 * HOUR, 'Show all prices on the sailing page without cents.', {
    attachments: [
      {
        id: 'picture',
        name: 'sailing-page.svg',
        path: '',
        mimeType: 'image/png',
        size: 400,
        createdAt: ago(2 * HOUR),
      },
      { id: 'rules', name: 'price-rules.pdf', path: '', mimeType: 'application/pdf', size: 90_000, createdAt: 0 },
    ],
  }),
  message(
    PRICES,
    'assistant',
    118 * MINUTE,
    'Every price on the page is now rounded to full euros, the total included.',
    {
      changes: [
        { repo: 'web', path: 'src/sailings/price.ts', status: 'modified' },
        { repo: 'web', path: 'src/sailings/round.ts', status: 'added' },
      ],
      undoneAt: ago(114 * MINUTE),
      undoneFolder: '.kivo/undone/2026-12-24T09-12-30-512Z',
    },
  ),
  message(
    PRICES,
    'user',
    113 * MINUTE,
    'The total must stay exact. Round the list only, and make a task for the printed ticket.',
  ),
  message(
    PRICES,
    'assistant',
    109 * MINUTE,
    'The list shows full euros. The total and the receipt keep their cents, and a test now **adds up both**.',
    {
      actions: [
        {
          ts: 1,
          tool: 'create_task',
          ok: true,
          summary: 'create_task completed',
          taskId: taskNamed('Print tickets on one page'),
        },
        {
          ts: 2,
          tool: 'start_task',
          ok: false,
          summary: 'start_task failed; inspect current state before retrying',
          taskId: 'gone',
        },
      ],
      changes: [
        { repo: 'web', path: 'src/sailings/list.tsx', status: 'modified' },
        { repo: 'web', path: 'src/sailings/list-price.test.ts', status: 'added' },
        { repo: 'web', path: 'src/sailings/old-price.ts', status: 'deleted' },
        { repo: '@workspace', path: 'docs/prices.md', status: 'modified' },
      ],
      undoable: true,
      activity: activity(
        'Read web/src/sailings/list.tsx',
        'Read web/src/sailings/price.ts',
        'Edit web/src/sailings/list.tsx',
        'Write web/src/sailings/list-price.test.ts',
        'Bash npm test -- sailings',
        '1 test failed: the total is 41.50, not 42',
        'Edit web/src/sailings/list.tsx',
        'Bash npm test -- sailings',
        'All 31 tests pass',
      ),
      createdTaskIds: [taskNamed('Print tickets on one page'), 'gone'],
    },
  ),

  message(PACKAGES, 'user', HOUR, 'Keep our packages current, but ask before anything leaves this machine.'),
  weekly,
  message(PACKAGES, 'user', 50 * MINUTE, 'Two packages have security fixes. Update them and run the tests.', {
    source: 'schedule',
    scheduleId: 'nightly',
  }),
  message(PACKAGES, 'assistant', 49 * MINUTE, 'Both are updated.', {
    source: 'schedule',
    scheduleId: 'nightly',
    changes: Array.from({ length: 200 }, (_, at) => ({
      repo: 'web',
      path: `node/package-${at}/index.js`,
      status: 'modified' as const,
    })),
    changesTruncated: true,
  }),
  message(PACKAGES, 'user', 40 * MINUTE, 'The approved action has finished. Go on.', {
    source: 'follow_up',
    approvalId: 'approval-succeeded',
  }),
  message(PACKAGES, 'assistant', 39 * MINUTE, '', {
    source: 'follow_up',
    status: 'failed',
    error: 'The agent did not answer within 30 minutes.',
  }),
  message(PACKAGES, 'user', 30 * MINUTE, 'A task has failed: Upgrade the payment client', { source: 'watch' }),
  message(PACKAGES, 'assistant', 29 * MINUTE, 'I began to read its last run.', {
    source: 'watch',
    status: 'cancelled',
    error: 'Stopped by you.',
  }),
]

/** Some were written down before the ones they answer. */
export const messages = written.map((text, at) => ({ ...text, sequence: at }))

/**
 * The age is that of the last update; creation is put one hour earlier. With 29 minutes, the
 * conversation was created 89 minutes ago, before its first message at 60 minutes.
 */
function conversation(id: string, title: string, age: number, messageCount: number): ChatConversation {
  return { id, projectId: 'ferry', title, createdAt: ago(age + HOUR), updatedAt: ago(age), messageCount, revision: 0 }
}

/**
 * The message counts are written by hand and have to agree with the list above: 4 for the import,
 * 8 for the packages, 4 for the prices. The ages of the packages and prices conversations equal
 * those of their last messages. One title is empty, to show a conversation without a name.
 */
export const conversations: readonly ChatConversation[] = [
  conversation(IMPORT, 'Doubled sailings after the import', 0, 4),
  conversation(PACKAGES, 'Keep the packages current', 29 * MINUTE, 8),
  conversation(PRICES, 'Prices on the sailing page', 109 * MINUTE, 4),
  conversation('ideas', 'Ideas for the spring release', DAY, 0),
  conversation('release', 'Release checklist 2.4', 3 * DAY, 0),
  conversation('tables', '', 6 * DAY, 0),
]

/**
 * Makes an approval that belongs to the weekly packages message by default. The short id gets the
 * prefix "approval-", and that full form is what other records must use: the weekly schedule names
 * approval-schedule, and a follow-up message names approval-succeeded.
 */
function approval(
  id: string,
  status: ChatApproval['status'],
  title: string,
  action: ApprovalAction,
  preview: string,
  more: Partial<ChatApproval> = {},
): ChatApproval {
  // By default the request was made an hour ago and expires three days after that, so it still has
  // 2 days and 23 hours when the module loads.
  return {
    id: `approval-${id}`,
    projectId: 'ferry',
    conversationId: PACKAGES,
    messageId: weekly.id,
    title,
    reason: 'You asked me to keep the packages current.',
    action,
    preview,
    status,
    result: null,
    continueAfter: true,
    createdAt: ago(HOUR),
    decidedAt: null,
    finishedAt: null,
    expiresAt: ago(HOUR) + 3 * DAY,
    revision: 0,
    ...more,
  }
}

/**
 * The preview of the push request. Its Source is the same commit as the single outgoing one, since
 * that commit is the new tip of the branch.
 */
const PUSH = `Push branch: main
Remote: origin
Upstream: origin/main

Remote URL: git@git.ferry.example:booking/api.git
Refspec: refs/heads/main:refs/heads/main
Source: 4b1d9c0a1f6de2c7a4f5b8e3d2c1b0a9f8e7d6c5
Target: 9f3c2e17b6a5d4c3b2a190f8e7d6c5b4a3928170
Outgoing commits:
  4b1d9c0a1f6de2c7a4f5b8e3d2c1b0a9f8e7d6c5 Match sailings by line, day and departure
`

/**
 * The preview of the commit that has already succeeded. Its two exact paths are the same two files
 * the status lists, in line with the result "Committed 2 files".
 */
const COMMIT = `Branch: main
Commit message:
│ Update two packages with security fixes
Exact paths:
│ package.json
│ package-lock.json
Staged / unstaged / untracked status:
   M package.json
   M package-lock.json
Commit hooks may have broader effects.`

/**
 * Ten requests, each with a different kind of action, and at least one for each status used here;
 * three are pending. Their ids must differ, because the fake chat keys its records by id and a
 * later duplicate would replace the earlier one. The expired request has no conversation and a
 * messageId that matches no message, much like a request whose conversation has been cleared.
 */
export const approvals: readonly ChatApproval[] = [
  approval('push', 'pending', 'Push the import fix to main', { kind: 'repo_push', repo: 'api' }, PUSH, {
    conversationId: IMPORT,
    messageId: importFix.id,
    reason: 'The next import starts at 02:00. Without the fix it doubles the sailings again.',
  }),
  approval(
    'schedule',
    'pending',
    'Weekly dependency check',
    { kind: 'schedule_activate', scheduleId: 'weekly' },
    '│ Weekly dependency check\n│ Update packages with security fixes and run the tests.\nWhen: Mon at 07:00 (local time)\nMode: agent',
  ),
  approval(
    'token',
    'pending',
    'Add the tide service',
    {
      kind: 'mcp_add',
      name: 'tides',
      transport: 'http',
      url: 'https://tides.example/mcp',
      auth: { kind: 'header', headerName: 'X-Tide-Key' },
      allowAgent: true,
    },
    'Add MCP server: tides\nTransport: http\nURL: https://tides.example/mcp\nAuth: header (X-Tide-Key)\nEnable for this project: yes\nAllow in Agent mode: yes\nYou will be asked for the token when approving; the agent never sees it.',
  ),
  approval('approved', 'approved', 'Deploy the harbour signs', { kind: 'repo_deploy', repo: 'infra' }, 'make deploy'),
  approval('running', 'running', 'Run the slow tests', { kind: 'command', command: 'npm test' }, 'npm test', {
    result: 'PASS src/sailings/list.test.tsx\nPASS src/search/lastHarbour.test.ts\n',
  }),
  approval('succeeded', 'succeeded', 'Commit the package updates', { kind: 'repo_commit', repo: 'web' }, COMMIT, {
    result: 'Committed 2 files',
  }),
  approval('failed', 'failed', 'Apply “Release notes for 2.4”', { kind: 'task_apply' }, 'Release notes for 2.4', {
    result: 'Interrupted by app restart',
  }),
  approval(
    'rejected',
    'rejected',
    'Discard the payment client',
    { kind: 'task_discard' },
    'Upgrade the payment client',
    {
      result: 'Its tests still teach us something.',
    },
  ),
  approval('stale', 'stale', 'Remove the old price task', { kind: 'task_remove' }, 'Old prices', {
    result: 'The task has changed since the request.',
  }),
  approval('expired', 'expired', 'Copy the seat map to main', { kind: 'task_copy_to_main' }, 'Seat map', {
    conversationId: null,
    messageId: 'cleared',
  }),
]

/**
 * Makes an active schedule that repeats every 240 minutes, that is every four hours, and has not
 * run yet. The extra fields win over these defaults. The fake chat also calls this for schedules
 * created while it runs.
 */
export function schedule(id: string, title: string, prompt: string, more: Partial<ChatSchedule>): ChatSchedule {
  return {
    id,
    projectId: 'ferry',
    conversationId: null,
    purpose: 'recurring',
    title,
    prompt,
    spec: { kind: 'interval', everyMinutes: 240 },
    mode: 'agent',
    status: 'active',
    createdBy: 'user',
    depth: 0,
    approvalId: null,
    nextRunAt: null,
    lastRunAt: null,
    lastMessageId: null,
    lastStatus: null,
    createdAt: ago(9 * DAY),
    updatedAt: ago(9 * DAY),
    revision: 0,
    ...more,
  }
}

/**
 * The ids nightly and weekly are used elsewhere: scheduled messages name the first, and the
 * pending activation request names the second. Weekday 1 is Monday, as the preview of that request
 * shows. A negative age gives a time ahead, so ago(-DAY) puts the next nightly run a day from now.
 * The last schedule waits for a task to settle instead of for a time of day.
 */
export const schedules: readonly ChatSchedule[] = [
  schedule(
    'nightly',
    'Night import check',
    'Look through the night’s import log. If a harbour failed, create a task with the first error and the harbour’s name.',
    {
      spec: { kind: 'daily', time: '07:30', weekdays: [1, 5] },
      nextRunAt: ago(-DAY),
      lastRunAt: ago(3 * DAY),
      lastStatus: 'completed',
    },
  ),
  schedule('notes', 'Collect release notes', 'Sum up what was applied to main since the last run.', {
    mode: 'consult',
    status: 'paused',
    lastRunAt: ago(DAY),
    lastStatus: 'completed',
    createdAt: ago(8 * DAY),
  }),
  schedule('weekly', 'Weekly dependency check', 'Update packages with security fixes and run the tests.', {
    spec: { kind: 'daily', time: '07:00', weekdays: [1] },
    status: 'pending_approval',
    createdBy: 'agent',
    approvalId: 'approval-schedule',
    createdAt: ago(HOUR),
  }),
  schedule('outcome', 'Review task outcome', 'Check what the task changed and count the sailings again.', {
    purpose: 'follow_up',
    spec: {
      kind: 'onTaskSettled',
      taskId: taskNamed('Night sailings vanish on the clock-change date'),
      startedAt: 0,
    },
    createdBy: 'agent',
    createdAt: ago(HOUR),
  }),
]
