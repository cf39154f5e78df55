import { adapterCapabilities } from '../../../../shared/programs/index.ts'
import { AGENT_PROVIDERS, type AgentProvider } from '../../../../shared/settings.ts'
import type { RunEvent, StoredEvent } from '../../../../shared/types.ts'

const STREAMING: ReadonlySet<AgentProvider> = new Set(
  AGENT_PROVIDERS.filter((provider) => adapterCapabilities(provider).streamsText),
)

/** The events as they are read: what a tool has told in pieces is one event again, under the id of its first piece. */
export function groupTimelineEvents(events: readonly RunEvent[], provider: AgentProvider): readonly RunEvent[] {
  if (!STREAMING.has(provider)) return events
  const grouped: RunEvent[] = []
  for (const record of events) {
    const last = grouped.at(-1)
    const event = last && mergeConsecutiveEvent(last.event, record.event)
    if (event) grouped[grouped.length - 1] = { ...last, event }
    else grouped.push(record)
  }
  return grouped
}

function mergeConsecutiveEvent(first: StoredEvent, next: StoredEvent): StoredEvent | null {
  const mergeable = (first.type === 'text' || first.type === 'thinking') && first.type === next.type
  return mergeable ? { type: first.type, text: `${first.text}${next.text}` } : null
}

/** The question in a note with which the pipeline hands it to the user. */
export function parseQuestionSystemEvent(text: string): string | null {
  const [, question] = /^Question for you:([\s\S]*)$/.exec(text.replaceAll('\r\n', '\n').trim()) ?? []
  return question?.trim() || null
}

/** An answer reaches the agent with its question, which the user has just read. */
export function withoutAnsweredQuestion(note: string): string {
  return note.replace(/^You: You asked:\n[\s\S]*\n\nThe user answered:\n/, 'You: ')
}
