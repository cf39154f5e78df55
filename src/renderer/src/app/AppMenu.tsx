/*
 * Draws the button for the application menu and the menu under it. Whether it is open is local
 * state, while what its rows show and change lies in the store. The rows that open something go
 * through `choose`, which closes the menu and patches the store. The two sleep switches call store
 * actions instead and do not close the menu themselves; they are drawn only where
 * `keepAwake.supported` is true.
 */
import { Coffee, Command, Hourglass, Menu, Settings } from 'lucide-react'
import { useRef, useState, type ReactNode } from 'react'
import { Button } from '../kit/Button.tsx'
import { MenuItem } from '../kit/MenuItem.tsx'
import { MenuLine } from '../kit/MenuLine.tsx'
import { Popup } from '../kit/Popup.tsx'
import { SwitchMark } from '../kit/SwitchMark.tsx'
import { cn } from '../lib/cn.ts'
import { mod } from '../lib/format.ts'
import type { StoreData } from '../store/state.ts'
import { useStore } from '../store/useStore.ts'

export function AppMenu() {
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const set = useStore((state) => state.set)
  // The selector returns the stored object itself and it is taken apart outside. A selector that
  // built a new object at every call would look like a change each time.
  const { supported, enabled, untilFinished } = useStore((state) => state.keepAwake)
  // Read without subscribing, because these are only called and never drawn.
  const { setKeepAwake, setKeepAwakeUntilFinished } = useStore.getState()
  // For rows that lead elsewhere: the menu must not stay open beside what the patch opens.
  const choose = (patch: Partial<StoreData>): void => {
    setOpen(false)
    set(patch)
  }
  return (
    <>
      <Button
        ref={button}
        variant="ghost"
        size="icon"
        title="Menu"
        aria-haspopup="menu"
        aria-expanded={open}
        icon={<Menu />}
        onClick={() => setOpen(!open)}
      />
      <Popup
        open={open}
        onClose={() => setOpen(false)}
        anchor={button}
        align="end"
        label="Application menu"
        className="w-[244px]"
      >
        <MenuItem icon={<Command />} hotkey={`${mod}K`} onClick={() => choose({ paletteOpen: true })}>
          Commands
        </MenuItem>
        <MenuLine />
        <MenuItem icon={<Settings />} onClick={() => choose({ globalSettingsOpen: true })}>
          Settings
        </MenuItem>
        {supported && (
          <>
            <MenuLine />
            <SwitchRow
              icon={<Coffee />}
              label="Keep computer awake"
              title="Prevents display and system sleep while on"
              checked={enabled}
              onToggle={() => setKeepAwake(!enabled)}
            />
            <SwitchRow
              icon={<Hourglass />}
              label="Keep awake until finished"
              title="Prevents sleep while tasks are running; allows sleep once all tasks finish"
              checked={untilFinished}
              dimmed={enabled}
              onToggle={() => setKeepAwakeUntilFinished(!untilFinished)}
            />
          </>
        )}
      </Popup>
    </>
  )
}

/**
 * The row keeps no state of its own: `checked` comes from outside, and a click only asks for the
 * change.
 */
interface SwitchRowProps {
  readonly icon: ReactNode
  readonly label: string
  readonly title: string
  readonly checked: boolean
  /** Another switch does its work already. */
  readonly dimmed?: boolean
  readonly onToggle: () => Promise<void>
}

/**
 * A dimmed row is merely paler. It can still be clicked, so the second switch can be set while the
 * first is on.
 */
function SwitchRow({ icon, label, title, checked, dimmed = false, onToggle }: SwitchRowProps) {
  return (
    <button
      type="button"
      role="menuitemcheckbox"
      aria-checked={checked}
      title={title}
      onClick={() => {
        // A click handler has nobody to return the promise to, so a rejection ends here in the
        // console and does not go unhandled.
        onToggle().catch(console.error)
      }}
      className={cn(
        'flex h-7 w-full items-center gap-[9px] rounded-[5px] px-2 whitespace-nowrap hover:bg-selected focus-visible:bg-selected focus-visible:-outline-offset-2',
        dimmed && 'opacity-55',
      )}
    >
      <span className={cn('grid w-3.5 flex-none place-items-center', checked ? 'text-accent' : 'text-faint')}>
        {icon}
      </span>
      <span className="mr-auto">{label}</span>
      <SwitchMark checked={checked} />
    </button>
  )
}
