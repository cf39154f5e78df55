import { useMemo } from 'react'
import type { Project, ProjectSettingsData } from '../../../../../shared/types.ts'
import { useDraft } from '../../../store/drafts.ts'
import { readProject } from '../../../store/projectRecords.ts'
import { useStore } from '../../../store/useStore.ts'
import { cleanSettings, sameContent, withEdits } from './projectEdits.ts'

export interface ProjectDraft {
  readonly name: string
  readonly settings: ProjectSettingsData
  readonly dirty: boolean
  readonly rename: (name: string) => void
  readonly change: (fields: Partial<ProjectSettingsData>) => void
  /** Puts whole settings in place of the edited ones. */
  readonly replace: (settings: ProjectSettingsData) => void
  readonly save: () => Promise<void>
  readonly discard: () => void
}

interface Edits {
  /** The project as it was when the user began. */
  readonly before: Project
  readonly edited: Project
}

/** Edits of a project that wait to be saved. Fields that the user leaves alone follow the window's record. */
export function useProjectDraft(project: Project): ProjectDraft {
  const [edits, setEdits] = useDraft<Edits | null>(`settings ${project.id}`, null)
  const edited = useMemo(() => apply(edits, project), [edits, project])

  const edit = (change: (edited: Project) => Partial<Project>): void =>
    setEdits((edits) => {
      const now = apply(edits, project)
      return { before: project, edited: { ...now, ...change(now) } }
    })

  return {
    name: edited.name,
    settings: edited.settings,
    dirty: !sameContent(edited, project),
    rename: (name) => edit(() => ({ name })),
    change: (fields) => edit(({ settings }) => ({ settings: { ...settings, ...fields } })),
    replace: (settings) => edit(() => ({ settings })),
    save: async () => {
      const stored = (await readProject(project.id)) ?? project
      const wanted = withEdits(stored, project, edited)
      await useStore.getState().updateProject({ ...wanted, settings: cleanSettings(wanted.settings) })
      const saved = useStore.getState().projects.find(({ id }) => id === project.id)
      // What was typed during the save is newer than what was saved.
      if (saved) setEdits((edits) => ({ before: saved, edited: withEdits(saved, edited, apply(edits, saved)) }))
    },
    discard: () => setEdits(null),
  }
}

function apply(edits: Edits | null, project: Project): Project {
  if (!edits) return project
  return edits.before === project ? edits.edited : withEdits(project, edits.before, edits.edited)
}
