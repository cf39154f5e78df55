/*
 * Turns the source of a chat message into what is shown for it: a label with a tone for turns the
 * user did not type, and the name of the speaker.
 */
import type { ChatMessage, ChatSource } from '../../../../../shared/types.ts'
import type { Tone } from '../../../kit/tone.ts'

interface SourceBadge {
  readonly label: string
  readonly tone: Tone
}

/** What set off a turn that the user did not type. */
export const SOURCE_BADGE: Readonly<Record<Exclude<ChatSource, 'user'>, SourceBadge>> = {
  schedule: { label: 'Scheduled', tone: 'accent-2' },
  follow_up: { label: 'Follow-up', tone: 'accent' },
  watch: { label: 'Watch', tone: 'waiting' },
}

const TRIGGERS: Readonly<Record<ChatSource, string>> = {
  user: 'You',
  schedule: 'Schedule trigger',
  follow_up: 'Follow-up trigger',
  watch: 'Watch trigger',
}

/**
 * The role decides first: an assistant message reads "Assistant" whatever its source.
 */
export function speakerOf({ role, source }: Pick<ChatMessage, 'role' | 'source'>): string {
  return role === 'assistant' ? 'Assistant' : TRIGGERS[source]
}
