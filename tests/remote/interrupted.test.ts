/*
 * Kills a separate core process while it applies a task, then asks as the same phone what became
 * of the command. The two processes use one data folder in turn: the test fills the database and
 * closes it, the child opens it and dies, and the test opens it again. The command id joins the
 * killed run to the later questions.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { getDb, initDb } from '../../src/main/db/open.ts'
import { createProject } from '../../src/main/db/projects.ts'
import { createTask, updateTask } from '../../src/main/db/tasks.ts'
import { fakeGit } from '../support/fakeGit.ts'
import { makeProgram } from '../support/program.ts'
import { pairPhone } from '../support/remote.ts'
import { makeFolder, makeRepo, makeWorktree } from '../support/repos.ts'

test('after the core was killed while it applied a task, the phone learns what was applied', async () => {
  const data = makeFolder()
  initDb(data)
  const repo = makeRepo()
  const worktree = makeWorktree(repo)
  worktree.commit('Work', { 'new.txt': 'new\n' })
  const { id: projectId } = createProject('Project', repo.path)
  const { id: taskId } = createTask({ projectId, title: 'Apply me', description: '', column: 'review' })
  updateTask(taskId, { worktreePath: worktree.path, branch: 'kivo/work-abcde' })
  const phone = pairPhone()
  getDb().close()

  const command = { deviceId: phone.id, commandId: 'apply', op: 'tasks.apply', params: { projectId, taskId } }
  const core = await makeProgram(`
    import { initDb } from './src/main/db/open.ts'
    import { dispatch } from './src/main/remote/dispatcher.ts'
    initDb(${JSON.stringify(data)})
    dispatch(${JSON.stringify(command)}).then(console.log)
  `)
  // The script kills its parent, the core, at the call that deletes the branch, and hands other
  // calls to the real git. By then main has the commit, but the command has not finished.
  fakeGit('case "$*" in *"branch -D"*) kill -9 $PPID ;; esac; exec "$GIT" "$@"')
  const { PATH } = process.env
  const killed = spawn(process.execPath, [core.path], {
    env: { ...core.env, PATH },
    stdio: ['ignore', 'inherit', 'inherit'],
  })
  // An exit by signal has null as its code, so a child that ended by itself would fail here.
  expect(await once(killed, 'exit')).toEqual([null, 'SIGKILL'])

  initDb(data)
  const commit = repo.git('rev-parse', '--short', 'main')
  const outcome = { status: 'interrupted', result: { ok: true, commit } }
  expect(await phone.get('commands.status', { commandId: 'apply' })).toMatchObject(outcome)
  // Sending the used command id again yields the interrupted outcome, with the commit that did
  // land.
  expect(await phone.ask('tasks.apply', command.params, 'apply')).toMatchObject({
    error: { code: 'interrupted' },
    state: outcome,
  })
  expect(repo.git('log', '--format=%s')).toMatch(/^Apply me/)
})
