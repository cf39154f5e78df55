/*
 * Asks for consent before a project is switched to Agent mode, setting out which paths are in
 * scope, what then runs on its own, what still waits for approval and where protection ends. The
 * dialog holds no state of its own: the parent opens it, reports the save through a flag and gets
 * the answer through two callbacks. While it is open, a hook asks whether an agent can run, and a
 * negative answer adds a notice on top. The points themselves are fixed text, so a change in the
 * real rules must be carried over here by hand.
 */
import { Bot, TriangleAlert } from 'lucide-react'
import type { Project } from '../../../../../shared/types.ts'
import { Button } from '../../../kit/Button.tsx'
import { Dialog } from '../../../kit/Dialog.tsx'
import { DialogFoot } from '../../../kit/DialogFoot.tsx'
import { Points } from '../confirm/Points.tsx'
import { AgentUnavailableNotice } from './AgentUnavailableNotice.tsx'
import { useAgentAvailability } from './useAgentAvailability.ts'

interface AgentModeConfirmDialogProps {
  /**
   * Also switches the availability check on and off, so a closed dialog asks nothing.
   */
  readonly open: boolean
  readonly project: Project
  /**
   * While true, Cancel is disabled and the confirm button is busy and reads "Enabling…". The
   * parent must set it back once the save has ended, or the user cannot answer again.
   */
  readonly saving: boolean
  /**
   * Serves both the Cancel button and the dialog's own way of closing, so it must leave the
   * project's mode as it is.
   */
  readonly onCancel: () => void
  readonly onConfirm: () => void
}

/** What Agent mode may do, before it is switched on. */
export function AgentModeConfirmDialog({ open, project, saving, onCancel, onConfirm }: AgentModeConfirmDialogProps) {
  // Null while the dialog is closed or no answer has come, so the notice below tests for an
  // explicit false: not knowing yet must not read as unavailable.
  const availability = useAgentAvailability(project, open)
  // A project without registered repositories may lack the field. The empty list lets the length
  // test and the join below work, and the line about repositories is then left out.
  const { repos = [] } = project.settings
  return (
    <Dialog
      open={open}
      onClose={onCancel}
      className="w-[580px]"
      title="Enable Agent mode for this project?"
      description="Review the exact project scope and real protection limits before opting in."
      foot={
        <DialogFoot>
          <Button disabled={saving} onClick={onCancel}>
            Cancel
          </Button>
          <Button variant="primary" icon={<Bot />} busy={saving} onClick={onConfirm}>
            {saving ? 'Enabling…' : 'Enable Agent mode'}
          </Button>
        </DialogFoot>
      }
    >
      {availability?.available === false && <AgentUnavailableNotice reason={availability.reason} className="mb-3" />}
      <section className="rounded-md bg-black/16 px-3 py-2.5 shadow-card">
        <h3 className="text-sm font-title">Authorized scope</h3>
        <p className="machine mt-1 wrap-anywhere text-soft select-text">{project.path}</p>
        {repos.length > 0 && (
          <p className="mt-0.5 mb-2 text-sm wrap-anywhere text-muted">Registered repositories: {repos.join(', ')}</p>
        )}
        <Points>
          <li>
            <b className="font-title text-fg">Reversible work runs automatically:</b> editing files covered by kIVO
            checkpoints, running allowed project commands, creating/starting/steering guarded board tasks, and queuing
            follow-ups.
          </li>
          <li>
            <b className="font-title text-fg">Irreversible actions wait for desktop approval:</b> main-checkout commits,
            git push, deploy, apply/copy to main, task discard/remove, arbitrary guarded commands, and agent-proposed
            recurring schedules.
          </li>
          <li>
            <b className="font-title text-fg">Background Watch defaults to on in Agent mode</b> (configurable in Project
            settings) and investigates failed tasks only — normal board review and needs-input flows are ignored.
            Schedules, follow-ups, and Watch run only while kIVO is open and awake.
          </li>
        </Points>
      </section>
      <section className="mt-3 rounded-md bg-waiting/7 px-3 py-2.5 inset-ring inset-ring-waiting/26">
        <h3 className="mb-1.5 flex items-center gap-2 text-sm font-title text-waiting">
          <TriangleAlert aria-hidden />
          Real limits of protection
        </h3>
        <Points>
          <li>
            Command rules and sandboxing are not a complete barrier against intentionally malicious code in the project.
            Commands such as test runners, build/install scripts, or Python/Node programs can perform actions beyond
            their command name, and denylists cannot detect every indirect network write or local database mutation.
          </li>
          <li>
            Every installed provider can run in Agent mode. Claude Code, Codex and OpenRouter run with the guard
            (command checks and sandbox); Gemini and Cursor have no guard, so their Agent runs can commit, push or
            deploy without approval.
          </li>
          <li>
            Undo restores checkpointed files from a turn and can overwrite later manual edits to those same paths.
          </li>
        </Points>
      </section>
    </Dialog>
  )
}
