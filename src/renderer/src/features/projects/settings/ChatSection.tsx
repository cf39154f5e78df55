/*
 * Lets the user choose between read-only and autonomous chat and whether failed tasks are watched.
 * The choice goes into the draft, while the notes below the field depend on both the draft and the
 * saved project. A running turn locks the mode but not the watch box, which depends on the chosen
 * mode instead.
 */
import { effectiveAgentWatch } from '../../../../../shared/settings.ts'
import type { ChatMode, Project } from '../../../../../shared/types.ts'
import { Checkbox } from '../../../kit/Checkbox.tsx'
import { Label } from '../../../kit/Label.tsx'
import { Notice } from '../../../kit/Notice.tsx'
import { Select } from '../../../kit/Select.tsx'
import { Section } from './Section.tsx'
import type { ProjectDraft } from './useProjectDraft.ts'

interface ChatSectionProps {
  /**
   * Carries the saved settings, against which the draft is held to tell whether agent mode is
   * being left.
   */
  readonly project: Project
  readonly draft: ProjectDraft
  /** The assistant works, or may do so. */
  readonly modeLocked: boolean
}

export function ChatSection({ project, draft: { settings, change }, modeLocked }: ChatSectionProps) {
  // A project that has never stored a mode is shown as consult, the same fallback the sheet uses
  // to decide whether the mode has changed.
  const { chatMode: mode = 'consult' } = settings
  // Taken from the draft, so the scope notice appears as soon as Agent is picked, before it is
  // saved. The note on switching back needs agent saved and consult drafted; with consult in both,
  // neither text shows. The watch box can be ticked only while this is true, but its state comes
  // from effectiveAgentWatch in either mode, as an unset value has a default that depends on the
  // mode.
  const agent = mode === 'agent'
  return (
    <Section
      title="Project chat"
      description="Choose whether chat stays read-only (Consult) or works autonomously inside this project (Agent)."
    >
      <Label
        htmlFor="chat-mode"
        hint={modeLocked ? 'Finish the running chat turn first' : 'Consult is read-only; Agent is opt-in'}
      >
        Chat mode
      </Label>
      <Select
        id="chat-mode"
        disabled={modeLocked}
        value={mode}
        onChange={(chosen) => change({ chatMode: chosen as ChatMode })}
      >
        <option value="consult">Consult (read-only advice & task creation)</option>
        <option value="agent">Agent (autonomous inside project checkpoints)</option>
      </Select>
      {agent && <AgentScope path={project.path} />}
      {!agent && project.settings.chatMode === 'agent' && (
        <p className="mt-2.5 text-sm text-muted">
          Switching to Consult stops new autonomous agent turns and pauses active agent follow-ups. Existing pending
          approvals are not approved or cancelled.
        </p>
      )}
      <Checkbox
        className="mt-3.5"
        disabled={!agent}
        checked={effectiveAgentWatch(settings)}
        onChange={(agentWatch) => change({ agentWatch })}
        hint={
          agent
            ? 'Default on in Agent mode. Investigates failed tasks and proposes fixes while kIVO is open and awake. Normal review and needs-input flows are ignored.'
            : 'Available only in Agent mode (defaults to on when Agent mode is enabled). Investigates failed tasks only; normal task flows are ignored.'
        }
      >
        Watch for task failures automatically
      </Checkbox>
    </Section>
  )
}

/**
 * Spells out what agent mode may touch and where its limits lie, at the moment of choosing. The
 * text is fixed and checks nothing, so it has to be kept in step with what the agent is really
 * allowed to do.
 */
function AgentScope({ path }: { readonly path: string }) {
  return (
    <Notice tone="waiting" className="mt-2.5">
      <p>
        Scope: <span className="machine select-text">{path}</span>
      </p>
      <p className="mt-1.5">
        Agent can edit checkpoint-covered files, run allowed project commands, manage guarded tasks, and queue
        follow-ups. Irreversible steps (commit in main checkout, push, deploy, apply/copy to main, discard/remove,
        arbitrary commands, agent schedules) require desktop approval.
      </p>
      <p className="mt-1.5 text-waiting">
        Limits: command checks and sandboxing do not stop intentionally malicious project scripts (such as tests,
        installers, or Python/Node programs) from indirect writes or local DB mutations. Gemini and Cursor run Agent
        mode without any guard.
      </p>
    </Notice>
  )
}
