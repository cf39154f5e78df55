/*
 * Lays out one line of usage: label, meter, figure and time until the reset. UsageRow takes plain
 * values, so a budget can use it too, and UsageWindowRow feeds it from a subscription window.
 */
import type { UsageWindow } from '../../../../shared/types.ts'
import { Meter } from '../../kit/Meter.tsx'
import { dateAndTime, resetIn } from '../../lib/format.ts'

interface UsageRowProps {
  readonly label: string
  readonly percent: number | null
  readonly resetsAt: number | null
  /** In place of the percentage. */
  readonly figure?: string
  readonly title?: string
}

export function UsageRow({ label, percent, resetsAt, figure, title }: UsageRowProps) {
  // A percentage of 0 is known and draws an empty meter; a dash appears only when both the
  // percentage and the figure are missing.
  const known = percent !== null || figure !== undefined
  return (
    <div
      title={title ?? (resetsAt === null ? undefined : `Resets ${dateAndTime(resetsAt)}`)}
      className="grid h-4 grid-cols-[30px_1fr_30px_62px] items-center gap-1.5 text-faint tabular-nums"
    >
      <span>{label}</span>
      {known ? (
        <>
          <Meter percent={percent} />
          <span className="text-right text-soft">{figure ?? `${Math.round(percent ?? 0)}%`}</span>
          <span className="text-right whitespace-nowrap">{resetsAt !== null && resetIn(resetsAt)}</span>
        </>
      ) : (
        <span>—</span>
      )}
    </div>
  )
}

/**
 * A null window becomes two nulls, which UsageRow shows as a dash with no tooltip.
 */
export function UsageWindowRow({ label, usage }: { readonly label: string; readonly usage: UsageWindow | null }) {
  return <UsageRow label={label} percent={usage?.usedPercent ?? null} resetsAt={usage?.resetsAt ?? null} />
}
