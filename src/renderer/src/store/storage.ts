/** What this window remembers across restarts. */
interface SavedState {
  readonly activeProject: string | null
  readonly drawerExpanded: boolean
  readonly projectTab: Readonly<Record<string, ProjectTabId>>
  readonly terminalOpen: boolean
  readonly terminalHeight: number
  readonly drafts: Readonly<Record<string, unknown>>
}

export type ProjectTabId = 'tasks' | 'chat' | 'repos' | 'documents'

export function load<Key extends keyof SavedState>(key: Key, fallback: SavedState[Key]): SavedState[Key] {
  try {
    const saved = localStorage.getItem(`kivo:${key}`)
    return saved ? (JSON.parse(saved) as SavedState[Key]) : fallback
  } catch {
    return fallback
  }
}

export function save<Key extends keyof SavedState>(key: Key, value: SavedState[Key]): void {
  try {
    localStorage.setItem(`kivo:${key}`, JSON.stringify(value))
  } catch {
    // A full or forbidden storage costs the memory of this one choice, nothing else.
  }
}
