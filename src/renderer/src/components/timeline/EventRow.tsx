/*
 * Turns one stored event into a row, chosen by the type of the event. Agent text runs through
 * readable, then markdownBlocks, and each block becomes its own Markdown element, while tool
 * output and stderr run through plainOutput. System texts are drawn either as a question notice or
 * as a plain note that turns red when a check failed. Rows are memoised by what they say, so text
 * that is rebuilt without a change is not drawn again. The one piece of state is whether a tool's
 * output is unfolded.
 */
import { ChevronRight, CircleQuestionMark, Info, X } from 'lucide-react'
import { memo, useState } from 'react'
import { usageText } from '../../../../shared/agentUsage.ts'
import { stripNeedsInputTags } from '../../../../shared/needsInput.ts'
import type { StoredEvent } from '../../../../shared/types.ts'
import { cn } from '../../lib/cn.ts'
import { plainOutput } from '../../lib/plainOutput.ts'
import { Markdown } from '../../kit/Markdown.tsx'
import { Notice } from '../../kit/Notice.tsx'
import { OutputBlock } from '../../kit/OutputBlock.tsx'
import { markdownBlocks } from './markdownBlocks.ts'
import { readable } from './readable.ts'
import { parseQuestionSystemEvent, withoutAnsweredQuestion } from './timelineEvents.ts'

interface EventRowProps {
  readonly event: StoredEvent
}

/** What an agent did, as one row. Nothing for what only machines read. */
export const EventRow = memo(function EventRow({ event }: EventRowProps) {
  switch (event.type) {
    case 'text':
      return <Message text={readable(event.text)} />
    case 'thinking':
      return (
        <p className="mt-2 line-clamp-4 text-sm wrap-anywhere whitespace-pre-line text-muted italic select-text">
          {event.text}
        </p>
      )
    case 'tool':
      return (
        <p
          data-row="tool"
          title={event.input}
          className="mt-2 flex gap-2 font-mono text-[11px]/4 text-faint [font-variant-ligatures:none] [[data-row=output]+&]:mt-[5px] [[data-row=tool]+&]:mt-[3px]"
        >
          <b className="flex-none font-ui text-muted">{event.name}</b>
          {event.input !== '{}' && <span className="truncate select-text">{event.input}</span>}
        </p>
      )
    // Output of nothing but white space gets no row, so there is no button that would unfold to an
    // empty block.
    case 'tool_result':
      return event.output.trim() === '' ? null : <ToolOutput output={event.output} failed={event.isError} />
    case 'stderr':
      return (
        <p className="mt-2 line-clamp-6 font-mono text-[11px]/4 wrap-anywhere whitespace-pre-wrap text-failed select-text [font-variant-ligatures:none]">
          {plainOutput(event.text)}
        </p>
      )
    case 'system':
      return <SystemNote text={event.text} />
    case 'usage': {
      const text = usageText(event)
      return text === '' ? null : (
        <p className="mt-2 font-mono text-[10.5px]/[15px] text-faint [font-variant-ligatures:none]">{text}</p>
      )
    }
    // Types without a case above, such as result, leave no trace in the timeline.
    default:
      return null
  }
}, sameRow)

/** A sentence that has been put together from its pieces is a new record each time, and often the same text. */
function sameRow({ event: before }: EventRowProps, { event: now }: EventRowProps): boolean {
  // The null check matters: toldText gives null for the other types, so without it two different
  // tool events would count as equal and the row would keep its old content. Those types are
  // compared by identity alone.
  return before === now || (before.type === now.type && toldText(before) !== null && toldText(before) === toldText(now))
}

function toldText(event: StoredEvent): string | null {
  return event.type === 'text' || event.type === 'thinking' ? event.text : null
}

function Message({ text }: { readonly text: string }) {
  const blocks = markdownBlocks(text)
  if (text === '') return null
  return (
    <div className="mt-2 space-y-1.5">
      {blocks.map((block, at) => (
        // The text only ever grows at its end.
        <Markdown key={at}>{block}</Markdown>
      ))}
    </div>
  )
}

/**
 * Starts folded and shows just the number of lines. plainOutput is called once the block is open,
 * so long outputs that nobody unfolds cost little.
 */
function ToolOutput({ output, failed }: { readonly output: string; readonly failed: boolean }) {
  const [open, setOpen] = useState(false)
  // Line breaks plus one, so an output without a break gives 1 and the singular label.
  const lines = output.split('\n').length
  return (
    <div data-row="output" className="mt-0.5 [[data-row=output]+&]:mt-[5px]">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className={cn(
          'flex items-center gap-1 rounded-xs text-cap/4 hover:text-fg',
          failed ? 'text-failed' : 'text-faint',
        )}
      >
        <ChevronRight size={12} className={cn('transition-transform duration-(--t-fast)', open && 'rotate-90')} />
        {failed ? 'error output' : 'output'} · {lines} {lines === 1 ? 'line' : 'lines'}
      </button>
      {open && <OutputBlock className="mt-1 mb-2 max-h-[230px]">{plainOutput(output)}</OutputBlock>}
    </div>
  )
}

/** Of several checks any one. */
const FAILED_CHECK = /^Verification: (?:.* · )?✗ /s

function SystemNote({ text }: { readonly text: string }) {
  // Questions are told apart first, because they get a notice of their own; null means that the
  // text is an ordinary note.
  const question = parseQuestionSystemEvent(text)
  if (question !== null) {
    return (
      <Notice tone="waiting" icon={<CircleQuestionMark aria-hidden />} title="Question for you" className="mt-2">
        <Markdown className="mt-0.5">{stripNeedsInputTags(question)}</Markdown>
      </Notice>
    )
  }
  // The speaker is optional and [^]* takes line breaks too, so the pattern matches every string
  // and the "!" holds. "You: use TLS" gives "You: " and "use TLS"; without the prefix the speaker
  // is undefined, which React draws as nothing.
  const [, speaker, words] = /^(You: )?([^]*)$/.exec(withoutAnsweredQuestion(text))!
  // In "Verification: ✓ lint (3s) · ✗ test (exit 1)" the optional group takes everything up to the
  // last " · " and the cross follows. A cross elsewhere in a sentence doesn't count.
  const failed = FAILED_CHECK.test(text)
  const Icon = failed ? X : Info
  return (
    <p className={cn('mt-2 flex gap-[7px] text-sm', failed ? 'text-failed' : 'text-muted')}>
      <Icon size={12} aria-hidden className={cn('mt-[2.5px] flex-none', !failed && 'text-faint')} />
      <span className="min-w-0 wrap-anywhere whitespace-pre-line select-text">
        {speaker}
        {/* In the direction of its own language. */}
        <bdi>{words}</bdi>
      </span>
    </p>
  )
}
