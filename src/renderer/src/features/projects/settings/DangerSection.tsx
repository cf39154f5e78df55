/*
 * Holds the two drastic actions, which take effect differently. Resetting the agents only replaces
 * the draft and still has to be saved, whereas removing the project acts on the store at once,
 * after a question that names the worktrees left on disk.
 */
import { Trash2 } from 'lucide-react'
import type { Project } from '../../../../../shared/types.ts'
import { ask } from '../../../kit/ask.tsx'
import { Button } from '../../../kit/Button.tsx'
import { useOneAtATime } from '../../../kit/useOneAtATime.ts'
import { useStore } from '../../../store/useStore.ts'
import { withDefaultAgents } from './projectEdits.ts'
import { Section } from './Section.tsx'
import type { ProjectDraft } from './useProjectDraft.ts'

interface DangerSectionProps {
  readonly project: Project
  readonly draft: ProjectDraft
}

export function DangerSection({ project, draft }: DangerSectionProps) {
  const roleDefaults = useStore((state) => state.roleDefaults)
  const [removing, run] = useOneAtATime()
  // A refusal ends it with nothing changed. It runs through run, which disables the button
  // meanwhile and is given the message for a failure.
  const remove = async (): Promise<void> => {
    const confirmed = await ask({
      title: `Remove “${project.name}” from kivo?`,
      description: ['Files on disk are not touched.', ...worktreesLeft(project)].join(' '),
      confirm: 'Remove project',
      danger: true,
    })
    if (confirmed) await useStore.getState().removeProject(project.id)
  }
  return (
    <Section title="Danger zone">
      <div className="flex gap-2">
        <Button onClick={() => draft.replace(withDefaultAgents(draft.settings, roleDefaults))}>
          Reset agents to defaults
        </Button>
        <Button
          variant="danger"
          icon={<Trash2 />}
          disabled={removing}
          onClick={() => run('Could not remove the project', remove)}
        >
          Remove project
        </Button>
      </div>
    </Section>
  )
}

const NAMED = 10

/** Without the tasks, nothing in the window leads to them any more. */
function worktreesLeft({ id, path }: Project): readonly string[] {
  const tasks = Object.values(useStore.getState().tasks).filter(({ projectId }) => projectId === id)
  // Tasks without a worktree drop out through the empty array. In a project at /ferry,
  // /ferry/trees/a is named trees/a; a place outside the folder keeps its full path.
  const places = tasks.flatMap(({ worktreePath }) => worktreePath?.replace(`${path}/`, '') ?? [])
  if (places.length === 0) return []
  // With 12 places, 10 are named and the text ends in “and 2 more”; with 10 or fewer, nothing is
  // added.
  const more = places.length > NAMED ? ` and ${places.length - NAMED} more` : ''
  const named = places.slice(0, NAMED).join(', ') + more
  return [
    `The worktrees of its tasks stay, too, with their branches: ${named}. If you don’t need them, remove those tasks first.`,
  ]
}
