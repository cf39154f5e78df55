import { approvalOperations } from './approvals.ts'
import { chatOperations } from './chat.ts'
import { documentOperations } from './documents.ts'
import type { RemoteOperation } from './operation.ts'
import { repoOperations } from './repos.ts'
import { settingsOperations } from './settings.ts'
import { stateOperations } from './state.ts'
import { taskOperations } from './tasks.ts'
import { terminalOperations } from './terminals.ts'

/**
 * All that phones may ask for. Nothing here opens a dialog, runs a command of the phone's choice, removes a project, or
 * touches deploy commands, tool servers, accounts, keys or remote access itself.
 */
const operations: ReadonlyMap<string, RemoteOperation> = new Map(
  Object.entries({
    ...stateOperations,
    ...taskOperations,
    ...chatOperations,
    ...approvalOperations,
    ...documentOperations,
    ...repoOperations,
    ...settingsOperations,
    ...terminalOperations,
  }),
)

export function findOperation(name: string): RemoteOperation | undefined {
  return operations.get(name)
}
