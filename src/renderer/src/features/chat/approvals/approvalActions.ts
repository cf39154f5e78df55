import { asRecord, textOf } from '../../../../../shared/json.ts'
import type { ApprovalAction } from '../../../../../shared/types.ts'

const ACTION_LABEL: Readonly<Record<string, string>> = {
  command: 'Command',
  repo_commit: 'Git commit',
  repo_push: 'Git push',
  repo_deploy: 'Deploy',
  task_apply: 'Apply task',
  task_copy_to_main: 'Copy to main',
  task_discard: 'Discard task',
  task_remove: 'Remove task',
  schedule_activate: 'Activate schedule',
  mcp_add: 'Add MCP server',
  mcp_enable: 'Enable MCP server',
  mcp_disable: 'Disable MCP server',
}

export function actionLabel({ kind }: ApprovalAction): string {
  return ACTION_LABEL[kind] ?? kind
}

interface TokenRequest {
  readonly server: string
  /** Absent: it is sent as a bearer token. */
  readonly header?: string
}

/** The token that only the user can add to an action, if it needs one. */
export function tokenRequest({ kind, name, auth }: ApprovalAction): TokenRequest | null {
  if (kind !== 'mcp_add') return null
  const { kind: way, headerName } = asRecord(auth)
  const server = textOf(name) ?? ''
  if (way === 'bearer') return { server }
  return way === 'header' ? { server, header: textOf(headerName) ?? '' } : null
}

/** Agents get tools that no approval stands before. */
export function opensToolsToAgents({ kind, allowAgent }: ApprovalAction): boolean {
  return (kind === 'mcp_add' || kind === 'mcp_enable') && allowAgent === true
}
