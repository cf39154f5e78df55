import { cancelBackup } from '../backup/archive.ts'
import { cancelAllChats } from '../chat/conversations.ts'
import { cancelAllShells } from '../commands/shell.ts'
import { listProjects } from '../db/projects.ts'
import { listTasks } from '../db/tasks.ts'
import { cancelAll, stopTask } from '../orchestration/control.ts'
import { stopKeepAwake } from '../power/keepAwake.ts'
import { stopAllProcesses } from '../base/processes.ts'
import { stopNewOperations } from '../base/operationContext.ts'
import { stopKeepAwake as stopSleepGuard } from '../power/sleepGuard.ts'
import { killAllTerminals, terminalsEnded } from '../terminal/terminals.ts'
import { flushClaudeUsageCache } from '../accounts/usage/claudeSnapshots.ts'

/** The longest that quit waits for processes to end by themselves; what still runs then is killed. */
const QUIT_LIMIT_MS = 6000

/** Stops every source of new work, then waits for what runs. The window stays open meanwhile and is refused new work. */
export async function stopEverything(): Promise<void> {
  stopNewOperations()
  cancelAllChats()
  cancelAll()
  stopSleepGuard()
  stopKeepAwake()
  killAllTerminals()
  flushClaudeUsageCache()
  await Promise.all([cancelBackup(), cancelAllShells(), terminalsEnded(), stopAllProcesses(QUIT_LIMIT_MS)])
}

/** Waits until the stopped tasks have written how they ended. */
export async function settleTasks(): Promise<void> {
  const tasks = listProjects().flatMap((project) => listTasks(project.id))
  await Promise.all(tasks.map((task) => stopTask(task.id)))
}
