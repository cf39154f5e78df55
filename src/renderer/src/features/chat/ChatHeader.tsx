/*
 * Draws the bar above a project's chat, from the sidebar toggle and title to the mode switch,
 * schedules toggle, model picker and clear button. It keeps no state of its own: ChatView passes
 * in what to show, and clicks go back up through the callbacks. The model list and the setter that
 * opens the settings come straight from the app store instead. Mode and model are locked together
 * while a turn or a settings save is under way, whereas clearing has its own condition in
 * canClear.
 */
import { Bot, CalendarClock, Eraser, PanelLeft } from 'lucide-react'
import { effectiveAgentWatch } from '../../../../shared/settings.ts'
import type { AgentConfig, ChatMode, Project } from '../../../../shared/types.ts'
import { ModelPicker } from '../../components/ModelPicker.tsx'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Count } from '../../kit/Count.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { useStore } from '../../store/useStore.ts'

interface ChatHeaderProps {
  readonly project: Project
  readonly mode: ChatMode
  /** A reply is being written, or its end is being worked on. */
  readonly turnBusy: boolean
  readonly savingSettings: boolean
  readonly clearing: boolean
  /**
   * Comes ready worked out from ChatView, which wants a settled chat with messages whose
   * conversation is not busy. The button is disabled by this alone, not by the lock on mode and
   * model.
   */
  readonly canClear: boolean
  /**
   * Zero hides the badge on the Schedules button. ChatView leaves finished schedules out, so three
   * schedules of which one is finished give 2.
   */
  readonly scheduleCount: number
  readonly sidebarOpen: boolean
  readonly schedulesOpen: boolean
  readonly onToggleSidebar: () => void
  readonly onToggleSchedules: () => void
  readonly onMode: (mode: ChatMode) => void
  readonly onModel: (agent: AgentConfig) => void
  readonly onClear: () => void
}

export function ChatHeader(props: ChatHeaderProps) {
  const { project, mode, turnBusy, sidebarOpen, scheduleCount, clearing } = props
  // chatAgent may be unset, and the picker then shows the orchestrator's agent as the chat model.
  const { chatAgent, agents } = project.settings
  const models = useStore((state) => state.models)
  // The general setter of the store rather than one for settings; the chip hands it settingsOpen:
  // true.
  const openSettings = useStore((state) => state.set)
  // Either one locks both controls, so neither mode nor model can be changed under a running reply
  // or on top of a save that has not ended.
  const disabled = turnBusy || props.savingSettings
  const sidebarTitle = sidebarOpen ? 'Hide conversations' : 'Show conversations'
  return (
    <header className="flex min-h-[50px] flex-none items-center gap-2 border-b border-line pr-3 pl-[5px]">
      <Button
        variant="ghost"
        size="icon"
        icon={<PanelLeft />}
        title={sidebarTitle}
        aria-pressed={sidebarOpen}
        onClick={props.onToggleSidebar}
      />
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <h1 className="truncate font-title">Project chat</h1>
          {mode === 'agent' && (
            <button
              type="button"
              title="Configure failure Watch in Project settings"
              onClick={() => openSettings({ settingsOpen: true })}
              className="flex rounded-xs hover:text-fg @max-[680px]/chat:hidden"
            >
              <Chip>{effectiveAgentWatch(project.settings) ? 'Watch failures on' : 'Watch failures off'}</Chip>
            </button>
          )}
        </div>
        <Subtitle mode={mode} />
      </div>
      <div title={turnBusy ? 'Wait for the running or finalizing turn to finish before switching mode' : undefined}>
        <Segmented
          label="Chat mode"
          value={mode}
          disabled={disabled}
          onChange={props.onMode}
          segments={[
            { value: 'consult', label: 'Consult' },
            { value: 'agent', label: 'Agent', icon: <Bot /> },
          ]}
        />
      </div>
      <Button
        size="sm"
        icon={<CalendarClock />}
        aria-pressed={props.schedulesOpen}
        onClick={props.onToggleSchedules}
        className="aria-pressed:bg-selected"
      >
        Schedules
        {scheduleCount > 0 && <Count value={scheduleCount} />}
      </Button>
      <ModelPicker
        models={models}
        label="Chat model"
        value={chatAgent ?? agents.orchestrator}
        requires={{ structuredOutput: true }}
        oneLine
        disabled={disabled}
        onChange={props.onModel}
        className="ml-1.5 w-[148px]"
      />
      <Button
        variant="ghost"
        size="sm"
        icon={<Eraser />}
        title="Clear conversation messages"
        aria-label="Clear chat history"
        busy={clearing}
        disabled={!props.canClear}
        onClick={props.onClear}
      >
        <span className="@max-[760px]/chat:hidden">{clearing ? 'Clearing…' : 'Clear'}</span>
      </Button>
    </header>
  )
}

function Subtitle({ mode }: { readonly mode: ChatMode }) {
  // Serves as the tooltip too, since the line is cut off where the header is narrow.
  const text =
    mode === 'agent'
      ? 'Autonomous inside project checkpoints; irreversible actions require your approval.'
      : 'Read project files, research the web, and turn ideas into tasks.'
  return (
    <p title={text} className="truncate text-cap/[15px] text-faint">
      {text}
    </p>
  )
}
