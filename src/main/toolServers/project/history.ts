import { asRecord, extractJson, listOf, textOf } from '../../../shared/json.ts'
import { cut } from '../../../shared/texts.ts'
import type { Run, RunEvent, StoredEvent } from '../../../shared/types.ts'
import { listRuns, listRunWords } from '../../db/runs.ts'

const MAX_RUNS = 10
const HISTORY_CHARS = 2000

/** Notes in which the system has summed up a run for the user. */
const NOTES = ['Plan:', 'Question for you:', 'Plan saved']

/** What came of one earlier run of a task. */
export interface TaskHistoryEntry {
  /** The role with the agent and the run's end. */
  readonly role: string
  readonly summary: string
  readonly verdict?: 'approve' | 'changes'
  /** Present together with a verdict. */
  readonly comments?: readonly string[]
}

export interface RunHistory {
  readonly entries: readonly TaskHistoryEntry[]
  readonly totalCompleted: number
}

/** The latest finished runs of a task, the oldest first. Runs that left no word are only counted. */
export function runHistorySummary(taskId: string): RunHistory {
  const finished = listRuns(taskId).filter(({ status }) => status !== 'running')
  const entries = finished.slice(-MAX_RUNS).map((run) => summarizeRun(run, listRunWords(run.id)))
  return {
    entries: entries.filter(({ summary, comments = [] }) => summary !== '' || comments.length > 0),
    totalCompleted: finished.length,
  }
}

function summarizeRun({ role, provider, model, status }: Run, events: readonly RunEvent[]): TaskHistoryEntry {
  const title = `${role} (${provider}/${model}, ${status})`
  const reply =
    lastText(events, (event) => (event.type === 'result' ? event.text : undefined)) ??
    lastText(events, (event) =>
      event.type === 'tool' && event.name === 'StructuredOutput' ? event.input : undefined,
    ) ??
    lastText(events, (event) => (event.type === 'text' ? event.text : undefined))
  const answer = asRecord(extractJson(reply ?? ''))
  const { verdict, summary } = answer
  if (verdict === 'approve' || verdict === 'changes') {
    return { role: title, summary: clip(textOf(summary) ?? ''), verdict, comments: clipAll(listOf(answer['comments'])) }
  }
  if (typeof summary === 'string') {
    const question = textOf(answer['question'])
    const parts = [summary, question === undefined ? '' : `Question: ${question}`]
    return { role: title, summary: clip(parts.filter((part) => part !== '').join('\n')) }
  }
  const note = lastText(events, (event) =>
    event.type === 'system' && NOTES.some((start) => event.text.startsWith(start)) ? event.text : undefined,
  )
  return { role: title, summary: clip(note ?? reply ?? '') }
}

function lastText(events: readonly RunEvent[], pick: (event: StoredEvent) => string | undefined): string | undefined {
  return events.map(({ event }) => pick(event)).findLast((text) => text?.trim())
}

/** Comments share one budget; those that find it spent are dropped. */
function clipAll(comments: readonly unknown[]): readonly string[] {
  const kept: string[] = []
  let left = HISTORY_CHARS
  for (const comment of comments) {
    if (left <= 0) break
    const text = clip(String(comment), left)
    kept.push(text)
    left -= text.length
  }
  return kept
}

function clip(text: string, max = HISTORY_CHARS): string {
  return text.length > max ? `${cut(text, max)}…` : text
}
