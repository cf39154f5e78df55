/*
 * Edits the name and documents folder of a project draft and, for a folder that is not a git
 * repository, explains how tasks run there. The inputs hold nothing themselves: what is typed goes
 * to the draft through `rename` or `change`, and the next render shows what the draft gives back.
 * The facts about the folder come apart from the draft, so editing does not alter the notice.
 */
import type { ProjectContext } from '../../../../../shared/types.ts'
import { FieldError } from '../../../kit/FieldError.tsx'
import { Input } from '../../../kit/Input.tsx'
import { Label } from '../../../kit/Label.tsx'
import { Notice } from '../../../kit/Notice.tsx'
import { tellPartOf } from '../../../lib/partOf.ts'
import { isBadDocsDir } from './projectEdits.ts'
import { Section } from './Section.tsx'
import type { ProjectDraft } from './useProjectDraft.ts'

export type FolderFacts = Pick<ProjectContext, 'isGitRepo' | 'repos' | 'partOf'>

interface GeneralSectionProps {
  readonly draft: ProjectDraft
  /**
   * Null draws no notice, the same as a folder that is a repository.
   */
  readonly folder: FolderFacts | null
}

export function GeneralSection({ draft, folder }: GeneralSectionProps) {
  // Worked out from the typed text on each render. Blank text is not invalid, while '../plans'
  // marks the input and shows the error. The text still goes into the draft either way.
  const invalid = isBadDocsDir(draft.settings)
  return (
    <Section title="General">
      <div className="grid grid-cols-[minmax(0,1fr)_398px] gap-4">
        <div>
          <Label htmlFor="project-name">Name</Label>
          <Input id="project-name" value={draft.name} onChange={(event) => draft.rename(event.target.value)} />
        </div>
        <div>
          <Label htmlFor="project-docs" hint="Plans are saved here, relative to the project folder">
            Documents folder
          </Label>
          <Input
            id="project-docs"
            placeholder="docs"
            aria-invalid={invalid}
            value={draft.settings.docsDir ?? ''}
            onChange={(event) => draft.change({ docsDir: event.target.value })}
          />
          <FieldError>{invalid && 'Use a relative folder without .. or .git paths.'}</FieldError>
        </div>
      </div>
      {folder && !folder.isGitRepo && <FolderNotice {...folder} />}
    </Section>
  )
}

/** How tasks work in a folder that is no repository itself. */
function FolderNotice({ repos = [], partOf }: FolderFacts) {
  // The two paragraphs are independent. With repos ['api', 'web'] the first one names 2
  // repositories; with an empty list, or only '.', it is left out and the second stands alone.
  return (
    <Notice className="mt-3.5">
      {repos.some((path) => path !== '.') && (
        <p className="mb-1.5">
          This folder contains {repos.length} git {repos.length === 1 ? 'repository' : 'repositories'}:{' '}
          <span className="machine">{repos.join(', ')}</span>.{' '}
          {repos.length > 1
            ? 'For each task, the orchestrator decides which repositories need changes and creates one task per repository, each with its own worker and worktree.'
            : 'Tasks run in a worktree of this repository.'}
        </p>
      )}
      <p>
        {partOf === undefined
          ? 'This folder is a workspace, not a repository. Tasks can edit workspace files directly (for example docs/ or notes), or create new repositories in subfolders.'
          : tellPartOf(partOf)}
      </p>
    </Notice>
  )
}
