/*
 * Warns that no configured agent can run and tells how to get one, announced to screen readers at
 * once through the alert role.
 */
import { Notice } from '../../../kit/Notice.tsx'
import { Disclosure } from '../Disclosure.tsx'

interface AgentUnavailableNoticeProps {
  /**
   * Shown as it came, line breaks included, inside a disclosure. An empty reason leaves the
   * disclosure out, so nobody opens it to find nothing.
   */
  readonly reason: string
  readonly className?: string
}

export function AgentUnavailableNotice({ reason, className }: AgentUnavailableNoticeProps) {
  return (
    <div role="alert" className={className}>
      <Notice tone="waiting">
        <p className="mb-1 text-waiting">
          Agent mode is unavailable — none of the configured agents is installed or available. Watch and scheduled Agent
          runs are paused.
        </p>
        <p>
          Install or sign in to at least one agent CLI (Claude Code, Codex, Gemini or Cursor), or use an OpenRouter
          model as the chat agent (macOS).
        </p>
        {reason !== '' && (
          <Disclosure title="Reason" className="mt-1">
            <p className="whitespace-pre-wrap text-muted select-text">{reason}</p>
          </Disclosure>
        )}
      </Notice>
    </div>
  )
}
