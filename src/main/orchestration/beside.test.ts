/*
 * Records one tool call for each row on a new worker run, then expects `dropped` to return either
 * the whole list it was handed or nothing.
 */
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { addRunEvent, createRun } from '../db/runs.ts'
import { createTask } from '../db/tasks.ts'
import { besideTask } from './beside.ts'

useDatabase()

// The rows that expect false hold the same words split over two commands, quoted in a commit
// message, inside a heredoc, or as the input of a search tool.
test.each([
  ['Bash', 'npm test; git -C /repo stash clear', true],
  ['shell', JSON.stringify({ command: '# Don’t ask\ngit stash "clear"', workingDirectory: '/repo' }), true],
  ['shell', 'git stash list; clear', false],
  ['Bash', 'git commit -m "Clear up; git stash clear is gone"', false],
  ['Bash', `git commit -m "$(cat <<'EOF'\nExplain the "stash"\n\ngit stash clear\nEOF\n)"`, false],
  ['Grep', 'git stash clear', false],
])('a worker’s %s of %j has emptied the list of stashes: %s', (name, input, isCleared) => {
  // A new task for each row keeps the latest run free of other rows' events.
  const task = createTask({ projectId: newProject().id, title: 't', description: '' })
  const { id } = createRun({ taskId: task.id, role: 'worker', provider: 'claude', model: 'm' })
  addRunEvent(id, task.id, { type: 'tool', name, input })
  const { dropped } = besideTask({ task, repoPath: '/repo', cwd: '/repo' })
  expect(dropped!(['listed'])).toEqual(isCleared ? ['listed'] : [])
})
