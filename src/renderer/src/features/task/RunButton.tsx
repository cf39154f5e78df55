import { ChevronDown, Play } from 'lucide-react'
import { useRef, useState } from 'react'
import { TIERS, type AgentConfig } from '../../../../shared/settings.ts'
import type { Task } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { MenuItem } from '../../kit/MenuItem.tsx'
import { Popup } from '../../kit/Popup.tsx'
import { ProviderDot } from '../../components/ProviderDot.tsx'
import { SplitButton } from '../../kit/SplitButton.tsx'
import { useOneAtATime } from '../../kit/useOneAtATime.ts'
import { useStore } from '../../store/useStore.ts'

const WITHOUT_ORCHESTRATOR = 'Skip orchestrator, run with'
const NO_WORKERS: readonly AgentConfig[] = []

interface RunButtonProps {
  readonly task: Task
  /** Another action is the next step. */
  readonly secondary: boolean
}

/** Starts the task, with the orchestrator or with a worker of the user's choice. */
export function RunButton({ task, secondary }: RunButtonProps) {
  const [busy, run] = useOneAtATime()
  const [choosing, setChoosing] = useState(false)
  const both = useRef<HTMLElement>(null)
  const mainButton = useRef<HTMLButtonElement>(null)
  const variant = secondary ? 'secondary' : 'primary'
  const start = (workerIndex?: number): void =>
    run('Could not start the task', () => kivo.tasks.start(task.id, workerIndex === undefined ? {} : { workerIndex }))

  const main = (
    <Button ref={mainButton} variant={variant} icon={<Play />} busy={busy} onClick={() => start()}>
      {task.worktreePath === null ? 'Run' : 'Run again'}
    </Button>
  )
  if (task.mode === 'plan') return main
  return (
    <>
      <SplitButton ref={both}>
        {main}
        <Button
          variant={variant}
          title="Run with a specific worker"
          aria-label="Run with a specific worker"
          aria-haspopup="menu"
          aria-expanded={choosing}
          disabled={busy}
          icon={<ChevronDown />}
          onClick={() => setChoosing(!choosing)}
        />
      </SplitButton>
      <Popup open={choosing} onClose={() => setChoosing(false)} anchor={both} label="Workers" className="min-w-56">
        <WorkerMenu
          projectId={task.projectId}
          onPick={(workerIndex) => {
            // The chevron is disabled while the task starts, and would lose the focus.
            mainButton.current?.focus()
            setChoosing(false)
            start(workerIndex)
          }}
        />
      </Popup>
    </>
  )
}

interface WorkerMenuProps {
  readonly projectId: string
  readonly onPick: (workerIndex: number) => void
}

function WorkerMenu({ projectId, onPick }: WorkerMenuProps) {
  const roster = useStore((state) => state.workers)
  const own = useStore((state) => state.projects.find(({ id }) => id === projectId)?.settings.agents.workers)
  const workers = roster.length > 0 ? roster : (own ?? NO_WORKERS)
  return (
    <div role="group" aria-label={WITHOUT_ORCHESTRATOR}>
      <div aria-hidden className="caption px-2 pt-1.5 pb-1">
        {WITHOUT_ORCHESTRATOR}
      </div>
      {workers.map(({ provider, model, label, tier }, index) => (
        <MenuItem
          // The same model may stand there several times.
          key={index}
          icon={<ProviderDot provider={provider} />}
          detail={TIERS.find(({ id }) => id === tier)?.title}
          onClick={() => onPick(index)}
        >
          {label ?? model}
        </MenuItem>
      ))}
    </div>
  )
}
