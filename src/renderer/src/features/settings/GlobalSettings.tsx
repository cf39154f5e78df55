import { Dialog } from '../../kit/Dialog.tsx'
import { useStore } from '../../store/useStore.ts'

export function GlobalSettings() {
  const open = useStore((state) => state.globalSettingsOpen)
  const set = useStore((state) => state.set)
  return (
    <Dialog
      open={open}
      onClose={() => set({ globalSettingsOpen: false })}
      layer="settings"
      title="Settings"
      description="Subscriptions, models and spending can’t be changed in this version yet. To log in, start the agent tool in a terminal."
    />
  )
}
