/*
 * Works out what a task asks, which request led to it, who asks and of what kind the question is.
 * The events of the latest run are searched first, since they can hold the question whole. The
 * status text is then split right after that question, or, where this fails, at a marker of its
 * own. The kind comes last because it may depend on the wording of the final question.
 */
import {
  extractNeedsInput,
  isPermissionQuestionText,
  stripNeedsInputTags,
  type NeedsInput,
} from '../../../../shared/needsInput.ts'
import type { AgentRole, NeedsInputKind, Run, RunEvent, Task } from '../../../../shared/types.ts'
import { CONTEXT_MARKERS, normalizeNewlines, splitNeedsInputText, type NeedsInputSplit } from '../../lib/needsInput.ts'
import { hasPermissionTag } from '../../lib/permissionRequest.ts'
import type { RunFeed } from './runFeed.ts'
import { groupTimelineEvents, parseQuestionSystemEvent } from './timelineEvents.ts'

/** What a task asks its user. */
export interface ResolvedNeedsInput extends NeedsInputSplit {
  /**
   * The role of the latest run; null when the task has no runs.
   */
  readonly askerRole: AgentRole | null
  readonly kind: NeedsInputKind
}

/** The question with the request that led to it: from the status text, or whole from the latest run's events. */
export function resolveNeedsInputQuestion(task: Task, { runs, events }: RunFeed): ResolvedNeedsInput {
  // The told question is matched against the start of this text, and a stray carriage return would
  // break the match.
  const status = normalizeNewlines(task.statusText ?? '').trim()
  const run = runs.at(-1)
  const told = run ? recoverQuestionFromLatestRun(run, events[run.id] ?? []) : null
  // Falls through to the second way both when the run told nothing and when the status text
  // doesn't fit what it told.
  const split = (told && splitAfterQuestion(status, told.question)) ?? recoverCutQuestion(status, told)
  return {
    ...split,
    askerRole: run?.role ?? null,
    kind: resolveKind(task, status, split.question, told?.kind),
  }
}

/** Null unless the status text is this very question and a request after it. */
function splitAfterQuestion(status: string, question: string): NeedsInputSplit | null {
  if (!status.startsWith(question)) return null
  // Line breaks stay, so a marker that begins with one still matches.
  const rest = status.slice(question.length).replace(/^[ \t]+/, '')
  const marker = CONTEXT_MARKERS.find((candidate) => rest.startsWith(candidate.marker))
  if (!marker) return null
  const context = rest.slice(marker.marker.length).trim()
  // A marker with nothing after it gives neither label nor text.
  return { question: untagged(question), contextLabel: context ? marker.label : null, contextText: context || null }
}

/** Status texts of earlier versions end after 1,000 characters; the run still has the whole question. */
function recoverCutQuestion(status: string, told: NeedsInput | null): NeedsInputSplit {
  const split = splitNeedsInputText(status)
  const question = untagged(split.question)
  // "Which of" gives way to "Which of these?". An empty question is the start of any text, so one
  // that only the agent told gets in here too.
  const whole = told && told.question.length > question.length && told.question.startsWith(question)
  return { ...split, question: whole ? untagged(told.question) : question }
}

/** The pipeline's own note wins over what the agent has said. */
function recoverQuestionFromLatestRun(run: Run, events: readonly RunEvent[]): NeedsInput | null {
  // A tag may open in one text event and close in the next, so the pieces are grouped before the
  // search.
  const newestFirst = groupTimelineEvents(events, run.provider).toReversed()
  for (const { event } of newestFirst) {
    const body = event.type === 'system' ? parseQuestionSystemEvent(event.text) : null
    const question = body === null ? '' : untagged(body)
    if (body === null || question === '') continue
    // The tag is looked for in the body, as the question has already lost its tags.
    const permission = hasPermissionTag(body) || isPermissionQuestionText(question)
    return { question, kind: permission ? 'permission' : 'question' }
  }
  // Reached only when no note held a question, so even an old note beats a newer text.
  for (const { event } of newestFirst) {
    const found = event.type === 'text' || event.type === 'result' ? extractNeedsInput(event.text) : null
    if (found) return found
  }
  return null
}

function resolveKind(
  { runState, needsInputKind }: Task,
  status: string,
  question: string,
  toldKind: NeedsInputKind | undefined,
): NeedsInputKind {
  // A kind stored with the task is final; the wording is weighed only without one.
  if (needsInputKind) return needsInputKind
  if (runState !== 'needs_input') return 'question'
  const permission = toldKind === 'permission' || hasPermissionTag(status) || isPermissionQuestionText(question)
  return permission ? 'permission' : 'question'
}

function untagged(text: string): string {
  return stripNeedsInputTags(text).trim()
}
