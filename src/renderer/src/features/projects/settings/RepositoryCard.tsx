/*
 * Draws one repository with its state and its three editable texts. The header button reports to
 * the parent through `onHide` and takes effect outside the draft, whereas the texts are written
 * into the draft's settings under the repository's path and wait there until saved. The same path
 * is the key for reading and writing, so the inputs show what was just typed.
 */
import { Trash2 } from 'lucide-react'
import { useId, type ReactNode } from 'react'
import { getDeployCommand, getRepoDescription } from '../../../../../shared/repoSettings.ts'
import { Button } from '../../../kit/Button.tsx'
import { Chip } from '../../../kit/Chip.tsx'
import { Input } from '../../../kit/Input.tsx'
import { Label } from '../../../kit/Label.tsx'
import { Textarea } from '../../../kit/Textarea.tsx'
import { cn } from '../../../lib/cn.ts'
import type { ProjectDraft } from './useProjectDraft.ts'

interface RepositoryCardProps {
  /** Below the project folder. */
  readonly path: string
  /** The project folder. */
  readonly root: string
  /** Else it is only remembered as hidden. */
  readonly found: boolean
  /**
   * Dims the path and decides whether the button offers to show or to hide.
   */
  readonly hidden: boolean
  /**
   * Gets the wanted state, not the current one. A repository that was not found passes false: its
   * place in the hidden list is all that keeps its card, so showing it again amounts to removing
   * it.
   */
  readonly onHide: (hidden: boolean) => void
  readonly draft: ProjectDraft
}

/**
 * These settings are all records from repository path to text, which lets one handler serve the
 * three inputs.
 */
type TextField = 'repoDescriptions' | 'deployCommands' | 'verifyCommands'

export function RepositoryCard({ path, root, found, hidden, onHide, draft }: RepositoryCardProps) {
  const { settings, change } = draft
  // Makes the change handler for one field. `change` replaces a field as a whole, so the other
  // repositories' texts must be copied along or they would be lost: typing 'make' for 'api' over {
  // web: 'x' } gives { web: 'x', api: 'make' }. A field that is still undefined spreads to
  // nothing. A cleared input leaves an empty text, which `cleanSettings` drops on saving.
  const edit = (field: TextField) => (event: { readonly target: { readonly value: string } }) =>
    change({ [field]: { ...settings[field], [path]: event.target.value } })
  return (
    <article aria-label={path} className="rounded-md bg-black/14 px-3 pt-2 pb-3 inset-ring inset-ring-line">
      <header className="flex h-[26px] items-center gap-2">
        <h4 title={path} className={cn('machine min-w-0 truncate font-ui text-fg', hidden && 'opacity-55')}>
          {path === '.' ? (
            <>
              . (project root) <span className="text-faint">— {root}</span>
            </>
          ) : (
            path
          )}
        </h4>
        {!found && <Chip tone="failed">not found</Chip>}
        {hidden && <span className="text-sm text-faint">hidden</span>}
        {found ? (
          <Button size="sm" className="ml-auto" onClick={() => onHide(!hidden)}>
            {hidden ? 'Show' : 'Hide'}
          </Button>
        ) : (
          <Button size="sm" className="ml-auto" icon={<Trash2 />} onClick={() => onHide(false)}>
            Remove
          </Button>
        )}
      </header>
      <Field label="Description">
        {(id) => (
          <Textarea
            id={id}
            rows={3}
            className="resize-y"
            placeholder="What is in this repo and what agents should know about it (purpose, stack, conventions)…"
            value={getRepoDescription(settings.repoDescriptions, path)}
            onChange={edit('repoDescriptions')}
          />
        )}
      </Field>
      <Field label="Deploy command">
        {(id) => (
          <Input
            id={id}
            className="machine"
            placeholder="e.g. npm run deploy"
            value={getDeployCommand(settings.deployCommands, path)}
            onChange={edit('deployCommands')}
          />
        )}
      </Field>
      <Field label="Verify commands">
        {(id) => (
          <>
            <Textarea
              id={id}
              rows={3}
              className="machine resize-y"
              placeholder={'Empty = auto-detect; one command per line\ne.g. npm run typecheck'}
              value={getDeployCommand(settings.verifyCommands, path)}
              onChange={edit('verifyCommands')}
            />
            <p className="mt-1 text-cap text-faint">
              Replaces automatic checks for this repo. Blank lines and # comments are ignored.
            </p>
          </>
        )}
      </Field>
    </article>
  )
}

/**
 * Takes a function as its child because the control needs the same id as the label, and the id is
 * only made in here.
 */
function Field({ label, children }: { readonly label: string; readonly children: (id: string) => ReactNode }) {
  // Unique per field, since many cards with the same labels stand on one page and a fixed id would
  // tie a label to the wrong card.
  const id = useId()
  return (
    <div className="mt-2.5">
      <Label htmlFor={id}>{label}</Label>
      {children(id)}
    </div>
  )
}
