import { useState } from 'react'
import type { Project, ProjectSettingsData } from '../../../../../shared/types.ts'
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
}

/** Edits of a project that wait to be saved. Fields that the user leaves alone follow the window's record. */
export function useProjectDraft(project: Project): ProjectDraft {
  const [{ base, edited }, setDraft] = useState({ base: project, edited: project })
  if (base !== project) setDraft({ base: project, edited: withEdits(project, base, edited) })

  const edit = (change: (edited: Project) => Partial<Project>): void =>
    setDraft((draft) => ({ ...draft, edited: { ...draft.edited, ...change(draft.edited) } }))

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
      if (saved) setDraft((draft) => ({ base: saved, edited: withEdits(saved, edited, draft.edited) }))
    },
  }
}
