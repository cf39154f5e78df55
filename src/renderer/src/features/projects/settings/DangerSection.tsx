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
  const remove = async (): Promise<void> => {
    const confirmed = await ask({
      title: `Remove “${project.name}” from kivo?`,
      description: 'Files on disk are not touched.',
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
