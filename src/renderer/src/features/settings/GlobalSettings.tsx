/*
 * Shows the settings that hold for all projects in a modal, one tab for each section. Whether it
 * is open and which tab is chosen live in the store, so other code can open it at a given section.
 * Sections mounts a panel on its first visit and afterwards only hides it, which keeps the panel's
 * state and running work while another tab is shown.
 */
import { Archive, KeyRound, Layers, Settings, Smartphone, Wallet } from 'lucide-react'
import { useState } from 'react'
import { Modal } from '../../kit/Modal.tsx'
import { Tabs } from '../../kit/Tabs.tsx'
import { useStore } from '../../store/useStore.ts'
import { BackupSettings } from './BackupSettings.tsx'
import { OpenRouterSettings } from './OpenRouterSettings.tsx'
import { RemoteAccessSettings } from './RemoteAccessSettings.tsx'
import { SubscriptionsSettings } from './SubscriptionsSettings.tsx'
import { WorkersSettings } from './WorkersSettings.tsx'

/** Without the user's own MCP servers on purpose: the assistant adds them, and no way leads to their view (`mcp/`) yet. */
const SECTIONS = [
  { id: 'subscriptions', label: 'Subscriptions', icon: <KeyRound />, Panel: SubscriptionsSettings },
  { id: 'workers', label: 'Models & tiers', icon: <Layers />, Panel: WorkersSettings },
  { id: 'openrouter', label: 'OpenRouter & spending', icon: <Wallet />, Panel: OpenRouterSettings },
  { id: 'remote', label: 'Remote access', icon: <Smartphone />, Panel: RemoteAccessSettings },
  { id: 'backup', label: 'Backup & restore', icon: <Archive />, Panel: BackupSettings },
] as const

/**
 * Reads the store when called rather than through the hook, so it can stand outside the component
 * and stays the same function across renders.
 */
const close = (): void => useStore.getState().set({ globalSettingsOpen: false })

/** What holds for all projects. */
export function GlobalSettings() {
  const open = useStore((state) => state.globalSettingsOpen)
  return (
    <Modal
      open={open}
      onClose={close}
      labelledBy="settings-title"
      closeTitle="Close settings"
      backdrop="z-(--z-settings) duration-(--t-base)"
      className="@container inset-0 m-auto h-[min(90%,760px)] w-[960px] max-w-[calc(100vw-32px)] overflow-hidden transition-[translate,scale] duration-(--t-base) ease-snap starting:-translate-y-1.5 starting:scale-97"
      leaving="scale-98"
    >
      <div className="flex h-12 flex-none items-center gap-[9px] pl-5 text-muted">
        <Settings size={16} aria-hidden />
        <h2 id="settings-title" className="text-lg font-title text-fg">
          Settings
        </h2>
      </div>
      <Sections />
    </Modal>
  )
}

function Sections() {
  const chosen = useStore((state) => state.globalSettingsTab)
  // A stored tab that matches no section falls back to the first one, so there is a panel to show
  // in any case.
  const current = SECTIONS.find(({ id }) => id === chosen)?.id ?? 'subscriptions'
  // A section begins its work when it is first shown, and goes on with it behind the others.
  const [visited, setVisited] = useState<readonly string[]>([current])
  // Setting state while rendering makes React render this component again before its children, so
  // the new panel is there without an empty moment in between. The condition ends the repetition:
  // with ['subscriptions'] visited and 'backup' chosen, the list becomes ['subscriptions',
  // 'backup'], and the next pass finds it complete.
  if (!visited.includes(current)) setVisited([...visited, current])
  return (
    <>
      <Tabs
        label="Settings sections"
        idPrefix="settings"
        autoFocus
        className="h-9 px-2.5"
        tabs={SECTIONS}
        value={current}
        onChange={(globalSettingsTab) => useStore.getState().set({ globalSettingsTab })}
      />
      {SECTIONS.filter(({ id }) => visited.includes(id)).map(({ id, Panel }) => (
        <div
          key={id}
          role="tabpanel"
          id={`settings-panel-${id}`}
          aria-labelledby={`settings-tab-${id}`}
          hidden={id !== current}
          className="min-h-0 flex-1 overflow-x-hidden overflow-y-auto"
        >
          {/* As wide with a scroll bar as without. */}
          <div className="ml-5 w-[calc(100cqw-40px)] pt-3.5 pb-5">
            <Panel />
          </div>
        </div>
      ))}
    </>
  )
}
