/*
 * Draws one subscription: a header with its plan, account, banked resets and the origin of the
 * figures, and below it either the usage windows or a message. The status decides between the two.
 * The windows go through UsageWindowRow, so a missing one still takes up its row.
 */
import { PROGRAMS } from '../../../../shared/programs/index.ts'
import type { SubscriptionProvider, SubscriptionUsage, UsageResets } from '../../../../shared/types.ts'
import { dateAndTime } from '../../lib/format.ts'
import { UsageWindowRow } from './UsageRow.tsx'

/**
 * Figures from the api need no remark, so their entry is undefined and the header leaves the note
 * out.
 */
const SOURCES = { stream: 'from session', 'session-log': 'from last session', api: undefined }

/** One subscription's windows, or why they are not known. */
export function UsageProvider({ name, usage }: { readonly name: string; readonly usage: SubscriptionUsage }) {
  const { status, plan, accountLabel, resets, source, message } = usage
  // The origin is told only beside figures: with any other status there are none, and the note is
  // dropped even when a source is given.
  const note = status === 'ok' && source ? SOURCES[source] : undefined
  return (
    <div className="pt-1 pb-[5px]">
      <header className="mb-0.5 flex items-baseline gap-[5px] whitespace-nowrap text-faint">
        <b className="text-sm/[14px] font-title text-soft">{name}</b>
        {plan !== undefined && <span>{plan}</span>}
        {accountLabel !== undefined && (
          <span title="Active account (Settings → Subscriptions)" className="min-w-9 shrink-99 truncate">
            · {accountLabel}
          </span>
        )}
        {resets && resets.available > 0 && <ResetBadge provider={usage.provider} resets={resets} />}
        {note !== undefined && (
          <span title={note} className="ml-auto truncate pl-1">
            {note}
          </span>
        )}
      </header>
      {status === 'ok' ? (
        <Windows usage={usage} />
      ) : (
        <p title={message} className="text-faint">
          {message ?? 'Unavailable'}
        </p>
      )}
    </div>
  )
}

/**
 * Used for status ok alone, so a message here stands below the figures and adds to them; otherwise
 * UsageProvider shows it in their place. Quota groups are optional, and each repeats the same two
 * rows under its own label.
 */
function Windows({ usage }: { readonly usage: SubscriptionUsage }) {
  return (
    <>
      <UsageWindowRow label="5h" usage={usage.fiveHour} />
      <UsageWindowRow label="Week" usage={usage.weekly} />
      {usage.quotaGroups?.map((group) => (
        <div key={group.id}>
          <p className="truncate pt-1 text-faint">{group.label}</p>
          <UsageWindowRow label="5h" usage={group.fiveHour} />
          <UsageWindowRow label="Week" usage={group.weekly} />
        </div>
      ))}
      {usage.message !== undefined && (
        <p title={usage.message} className="truncate text-faint">
          {usage.message}
        </p>
      )}
    </>
  )
}

/** Limits that the user may set back to zero. */
function ResetBadge({ provider, resets }: { readonly provider: SubscriptionProvider; readonly resets: UsageResets }) {
  // The star says little by itself, so the sentence serves both as tooltip and as the name that
  // screen readers announce. One reset shows a bare ★, two show ★2.
  const text = resetText(provider, resets)
  return (
    <span role="img" title={text} aria-label={text} className="text-waiting">
      ★{resets.available > 1 && resets.available}
    </span>
  )
}

/**
 * Exported so that the wording can be tested without rendering.
 */
export function resetText(provider: SubscriptionProvider, { available, usableNow, expiresAt }: UsageResets): string {
  const hint = PROGRAMS[provider].resetHint
  // The parts are joined with nothing between them, so each optional one brings its own leading
  // space or separator. With 2 available, no expiry and a hint, this gives "2 usage limit resets
  // available — " and then the hint.
  return [
    `${available} usage limit reset${available > 1 ? 's' : ''} available`,
    usableNow === false ? ' (not usable yet)' : '',
    expiresAt === null ? '' : ` · expires ${dateAndTime(expiresAt)}`,
    hint === undefined ? '' : ` — ${hint}`,
  ].join('')
}
