import { stripNeedsInputTags } from '../../../shared/needsInput.ts'
import { cut } from '../../../shared/texts.ts'

type ContextLabel = 'Follow-up request' | 'Plan revision request'

export interface NeedsInputSplit {
  readonly question: string
  readonly contextLabel: ContextLabel | null
  readonly contextText: string | null
}

/** What the pipeline writes after a question to keep the request that led to it. */
export const CONTEXT_MARKERS: readonly { readonly marker: string; readonly label: ContextLabel }[] = [
  { marker: '\n\nFollow-up request:', label: 'Follow-up request' },
  { marker: '\n\nPlan revision request:', label: 'Plan revision request' },
]

export function normalizeNewlines(text: string): string {
  return text.replaceAll('\r\n', '\n')
}

/** Parts a status text into the agent's question and the request that it answers. */
export function splitNeedsInputText(raw: string | null | undefined): NeedsInputSplit {
  const text = normalizeNewlines(raw ?? '').trim()
  const found = (search: (marker: string) => number) =>
    CONTEXT_MARKERS.map((entry) => ({ ...entry, at: search(entry.marker) }))
      .filter(({ at }) => at >= 0)
      .toSorted((a, b) => a.at - b.at)

  // A request with an answer in it quotes the question before, which may hold older markers: the first one parts them.
  const [first] = found((marker) => text.indexOf(marker))
  const answered = first && text.includes('You asked:\n', first.at)
  const cut = answered ? first : found((marker) => text.lastIndexOf(marker)).at(-1)
  if (!cut) return { question: text, contextLabel: null, contextText: null }

  const context = text.slice(cut.at + cut.marker.length).trim()
  return {
    question: text.slice(0, cut.at).trim(),
    contextLabel: context === '' ? null : cut.label,
    contextText: context || null,
  }
}

// Status texts are long and previews are drawn often: no pattern here looks at a character more than a few times.
const MARKDOWN: readonly (readonly [RegExp, string])[] = [
  [/```[^\n]*\n?/g, ''],
  [/^#{1,6}[ \t]+/gm, ''],
  [/^> ?/gm, ''],
  [/!\[([^[\]]*)\]\([^()]*\)/g, '$1'],
  [/\[([^[\]]*)\]\([^()]*\)/g, '$1'],
  [/`([^`]*)`/g, '$1'],
  [/\*\*((?:[^*]|\*(?!\*))+)\*\*/g, '$1'],
  [/\*([^*\n]+)\*/g, '$1'],
  [/(^|[\s(])_{1,2}([^_\n]+)_{1,2}(?=$|[\s).,!?:;])/gm, '$1$2'],
  [/~~([^~]+)~~/g, '$1'],
  [/^[ \t]*(?:[-*+]|\d+[.)])[ \t]+/gm, ''],
  [/\s+/g, ' '],
]

/** The question as one line of plain text, for cards, toasts and tooltips. */
export function needsInputPreview(text: string | null | undefined, maxLength = 180): string {
  const question = stripNeedsInputTags(splitNeedsInputText(text).question)
  const plain = MARKDOWN.reduce((rest, [pattern, by]) => rest.replace(pattern, by), question).trim()
  if (plain.length <= maxLength) return plain
  if (maxLength <= 1) return '…'.slice(0, Math.max(0, maxLength))
  return `${cut(plain, maxLength - 1).trimEnd()}…`
}
