import { relative } from 'node:path'
import type { JsonRecord } from '../../../shared/json.ts'
import { checkGuardPath } from '../../agentGuard/paths.ts'
import { within } from '../../agentGuard/targets.ts'
import type { FunctionTool } from '../chatTools.ts'
import type { ToolOutcome } from '../toolOutcome.ts'
import { isUnguardedTempScratch, type ReadScope, resolveTarget } from './access.ts'
import type { GuardSpec } from './guardSpec.ts'

/** What the tools of one run work on. */
export interface Workspace {
  /** The canonical working folder. */
  readonly cwd: string
  readonly scope: ReadScope
  /** The model can look at pictures. */
  readonly allowImages: boolean
  readonly guard?: GuardSpec
  /** Finds what commands have left running. */
  readonly runMark: string
  /** The only way to the network for commands of a guarded run. */
  readonly proxyPort?: number
}

export interface BuiltinTool {
  readonly definition: FunctionTool
  /** What it throws is told to the model as the tool's failure. */
  readonly run: (workspace: Workspace, args: JsonRecord, signal: AbortSignal) => Promise<ToolOutcome>
}

interface Parameter {
  readonly type: 'string' | 'integer' | 'boolean'
  readonly description: string
}

export function defineTool(
  name: string,
  description: string,
  properties: Readonly<Record<string, Parameter>>,
  required: readonly string[],
): FunctionTool {
  const parameters = { type: 'object', properties, required, additionalProperties: false }
  return { type: 'function', function: { name, description, parameters } }
}

/** The text, unless it says nothing. */
export function filled(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' ? value : undefined
}

/** A whole number from 1 on; anything else counts as not given. */
export function count(value: unknown): number | undefined {
  return Number.isInteger(value) && Number(value) >= 1 ? Number(value) : undefined
}

/**
 * The path of a file that a tool may write; undefined when it may not. In a guarded run the guard has judged the words of
 * the call, but where they lead can have changed since.
 */
export function writableTarget({ cwd, guard }: Workspace, path: string): string | undefined {
  const target = resolveTarget(cwd, path)
  const isAllowed = guard
    ? checkGuardPath(target, guard.context, cwd).allow
    : within(cwd, target) || isUnguardedTempScratch(target)
  return isAllowed ? target : undefined
}

/** How the model sees a path: from the working folder on. */
export function shownPath({ cwd }: Workspace, target: string, otherwise: string): string {
  return relative(cwd, target) || otherwise
}
