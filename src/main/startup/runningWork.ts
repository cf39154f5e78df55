import { flushClaudeUsageCache } from '../accounts/programs/claudeSnapshots.ts'
import { cancelBackup } from '../backup/archive.ts'
import { stopAllProcesses } from '../base/processes.ts'
import { approvalsEnded } from '../chat/approvals/executor.ts'
import { cancelAllChats, chatsEnded } from '../chat/turns/service.ts'
import { cancelAllShells } from '../commands/shell.ts'
import { listProjects } from '../db/projects.ts'
import { listTasks } from '../db/tasks.ts'
import { cancelAllLogins } from '../mcp/login/login.ts'
import { cancelAll, stopTask } from '../orchestration/control.ts'
import { stopKeepAwake } from '../power/keepAwake.ts'
import { letSleep } from '../power/sleepGuard.ts'
import { killAllTerminals, terminalsEnded } from '../terminal/terminals.ts'
import { END_LIMIT_MS, endOnQuit } from './lifecycle.ts'

/** Names the ends of what no start-up step starts, but the first request for it. */
export function endRunningWorkOnQuit(): void {
  // Whoever has started a process ends it in its own way first. What still runs shortly before the limit is killed.
  endOnQuit('processes', 'work', () => stopAllProcesses(END_LIMIT_MS - 1000))
  endOnQuit('shell commands', 'work', cancelAllShells)
  endOnQuit('backup', 'work', cancelBackup)
  endOnQuit('usage readings', 'work', flushClaudeUsageCache)
  endOnQuit('terminals', 'work', () => {
    killAllTerminals()
    return terminalsEnded()
  })
  endOnQuit('keep-awake', 'work', stopKeepAwake)
  endOnQuit('sleep guard', 'work', letSleep)
  endOnQuit('logins of MCP servers', 'work', cancelAllLogins)
  endOnQuit('tasks', 'work', cancelAll)
  endOnQuit('chats', 'work', cancelAllChats)
  endOnQuit('stopped tasks', 'outcome', settleTasks)
  // The changes of an agent are recorded after its end. Without them they could not be undone.
  endOnQuit('stopped chats', 'outcome', chatsEnded)
  endOnQuit('approved actions', 'outcome', approvalsEnded)
  endOnQuit('late processes', 'store', () => stopAllProcesses(1000))
}

/** Waits until the stopped tasks have written how they ended. */
async function settleTasks(): Promise<void> {
  const tasks = listProjects().flatMap((project) => listTasks(project.id))
  await Promise.all(tasks.map((task) => stopTask(task.id)))
}
