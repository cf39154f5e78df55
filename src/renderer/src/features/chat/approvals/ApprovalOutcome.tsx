/*
 * Tells in words how a decided approval stands, with one branch for each status and the cleaned
 * result below where there is one. What the result means depends on the status: command output
 * while running or after success, the cause after a failure, the user's note after a rejection.
 * Nothing is kept between renders, so a new status or result simply replaces what was shown.
 */
import { Clock } from 'lucide-react'
import type { ReactNode } from 'react'
import { INTERRUPTED_BY_RESTART } from '../../../../../shared/approvals.ts'
import { visibleText } from '../../../../../shared/texts.ts'
import type { ChatApproval } from '../../../../../shared/types.ts'
import { OutputBlock } from '../../../kit/OutputBlock.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { plainOutput } from '../../../lib/plainOutput.ts'

/** What became of an approval once it was decided. */
export function ApprovalOutcome({ approval }: { readonly approval: ChatApproval }) {
  const { status, continueAfter } = approval
  // A missing result becomes an empty text, so the branches need only one test for "nothing to
  // show".
  const result = visibleText(plainOutput(approval.result ?? ''))
  switch (status) {
    // The card shows the decision buttons instead while an approval is pending.
    case 'pending':
      return null
    case 'approved':
      return (
        <Line icon={<Clock size={12} aria-hidden />}>
          Decision accepted. Waiting for the kIVO executor to re-verify state and run this action.
        </Line>
      )
    // Output may not have come yet, so the block is drawn from the start with a placeholder in it.
    case 'running':
      return (
        <>
          <Line icon={<Spinner className="text-running" />}>kIVO is executing this approved action…</Line>
          <Result>{result || 'Waiting for command output…'}</Result>
        </>
      )
    case 'succeeded':
      return (
        <>
          <Line>Executed by kIVO.{continueAfter && ' Follow-up continuation queued.'}</Line>
          {result !== '' && <Result>{result}</Result>}
        </>
      )
    // The test for an interruption compares the raw result, not the cleaned text, because it must
    // equal the shared constant exactly.
    case 'failed':
      return (
        <>
          <Line>
            Execution failed.
            {approval.result === INTERRUPTED_BY_RESTART && ' Interrupted actions are never retried automatically.'}
          </Line>
          {result !== '' && <Failure>{result}</Failure>}
        </>
      )
    case 'rejected':
      return (
        <>
          <Line>Rejected by you. Action was not executed.</Line>
          {result !== '' && (
            <p className="mt-1 text-sm wrap-anywhere whitespace-pre-wrap text-muted select-text">Note: {result}</p>
          )}
        </>
      )
    case 'stale':
      return (
        <>
          <Line>
            Stale — the repository, task, or schedule changed before execution, so kIVO did not run this action. Ask the
            agent to request a fresh approval if still needed.
          </Line>
          {result !== '' && (
            <p className="machine mt-1 wrap-anywhere whitespace-pre-wrap text-muted select-text">{result}</p>
          )}
        </>
      )
    case 'expired':
      return (
        <Line>Expired — this approval request timed out after 72 hours without a decision and was not executed.</Line>
      )
  }
}

function Line({ icon, children }: { readonly icon?: ReactNode; readonly children: ReactNode }) {
  return (
    <p className="mt-2.5 flex gap-2 text-sm text-muted">
      {icon && <span className="flex h-(--lh-sm) flex-none items-center">{icon}</span>}
      <span>{children}</span>
    </p>
  )
}

function Result({ children }: { readonly children: string }) {
  return <OutputBlock className="mt-1.5 max-h-[102px]">{children}</OutputBlock>
}

/** Of what a hook or a program prints, the reason comes last. */
function showEnd(output: HTMLElement | null): void {
  // React passes null when the element goes. The browser caps the offset: 400px of content in a
  // 170px box ends up at 230px. As the function stays the same between renders, it is not called
  // again to undo the user's scrolling.
  output?.scrollTo({ top: output.scrollHeight })
}

function Failure({ children }: { readonly children: string }) {
  return (
    <OutputBlock ref={showEnd} className="mt-1.5 max-h-[170px] text-failed">
      {children}
    </OutputBlock>
  )
}
