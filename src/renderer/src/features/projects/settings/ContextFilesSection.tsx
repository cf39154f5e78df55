/*
 * Shows which instruction files the project has and unfolds the text of one of them on a click.
 * The texts come with the context prop; only the choice of the unfolded file is kept here, and the
 * sheet keeps this section mounted across its tabs so that the choice lasts.
 */
import { FileText } from 'lucide-react'
import { useState } from 'react'
import type { ProjectContext } from '../../../../../shared/types.ts'
import { OutputBlock } from '../../../kit/OutputBlock.tsx'
import { cn } from '../../../lib/cn.ts'
import { Section } from './Section.tsx'

/**
 * The field is where the text lies in the context, and also the key and the value of the unfolded
 * state.
 */
const FILES = [
  { field: 'claudeMd', name: 'CLAUDE.md' },
  { field: 'agentsMd', name: 'AGENTS.md' },
] as const

interface ContextFilesSectionProps {
  readonly context: ProjectContext | null
  /** Agents read the files when they need them. */
  readonly onDemand: boolean
}

export function ContextFilesSection({ context, onDemand }: ContextFilesSectionProps) {
  // One value for both files, so unfolding one folds the other; pressing the open one again sets
  // null.
  const [expanded, setExpanded] = useState<'claudeMd' | 'agentsMd' | null>(null)
  return (
    <Section
      title="Context files"
      description={
        onDemand
          ? 'Project instruction files at the project root. Agents read them on demand.'
          : 'Loaded from the project root and given to every agent.'
      }
    >
      <div className="grid grid-cols-2 gap-2">
        {FILES.map(({ field, name }) => {
          // Undefined until the context is there. A missing and an empty text are treated alike:
          // the button is disabled and reads Not found. Two lines joined by a newline read as 2
          // lines.
          const text = context?.[field]
          return (
            <button
              key={field}
              type="button"
              disabled={!text}
              aria-expanded={field === expanded}
              onClick={() => setExpanded(field === expanded ? null : field)}
              className={cn(
                'flex items-center gap-2.5 rounded-md bg-black/14 px-3 py-[7px] text-left inset-ring inset-ring-line',
                'transition-colors duration-(--t-fast) hover:bg-selected disabled:pointer-events-none disabled:opacity-42',
                'aria-expanded:inset-ring-accent',
              )}
            >
              <FileText aria-hidden className="flex-none text-muted" />
              <span>
                <span className="machine block">{name}</span>
                <small className="block text-cap/[15px] text-faint">
                  {text ? `${text.split('\n').length} lines` : 'Not found'}
                </small>
              </span>
            </button>
          )
        })}
      </div>
      {expanded && <OutputBlock className="mt-2 max-h-[282px]">{context?.[expanded]}</OutputBlock>}
    </Section>
  )
}
