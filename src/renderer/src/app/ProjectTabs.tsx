/*
 * Draws the tabs of a project and keeps the number on the Repos tab current. The hook below writes
 * the number into the store, and the component reads it from there. It asks for the repositories
 * at once, then every 30 seconds and whenever the window comes into view, and it counts the last
 * answer again when the projects change. While the Repos tab is open, it rests.
 */
import { FileText, GitBranch, MessageSquare, SquareKanban } from 'lucide-react'
import { useEffect } from 'react'
import type { RepoStatus } from '../../../shared/types.ts'
import { Tabs, type TabItem } from '../kit/Tabs.tsx'
import { needsAttention } from '../features/repos/needsAttention.ts'
import type { ProjectTabId } from '../store/state.ts'
import { useStore } from '../store/useStore.ts'

const POLL_MS = 30_000

interface ProjectTabsProps {
  readonly projectId: string
  readonly tab: ProjectTabId
}

export function ProjectTabs({ projectId, tab }: ProjectTabsProps) {
  // A project that has not been counted yet has no entry and reads as 0.
  const attention = useStore((state) => state.repoAttention[projectId] ?? 0)
  const setProjectTab = useStore((state) => state.setProjectTab)
  // The repositories view counts for itself.
  useRepoAttention(projectId, tab !== 'repos')
  const tabs: readonly TabItem<ProjectTabId>[] = [
    { id: 'tasks', label: 'Tasks', icon: <SquareKanban /> },
    { id: 'chat', label: 'Chat', icon: <MessageSquare /> },
    { id: 'repos', label: 'Repos', icon: <GitBranch />, count: attention },
    { id: 'documents', label: 'Documents', icon: <FileText /> },
  ]
  return (
    <Tabs
      label="Project"
      tabs={tabs}
      value={tab}
      onChange={(id) => setProjectTab(projectId, id)}
      className="@max-[400px]:[&_svg]:hidden"
    />
  )
}

function useRepoAttention(projectId: string, active: boolean): void {
  useEffect(() => {
    if (!active) return
    // Belongs to one run of the effect, so an answer for one project is never counted for another.
    // Until the first answer it is undefined, and `count` then writes nothing instead of a false
    // 0.
    let last: readonly RepoStatus[] | undefined
    let stopped = false
    const count = (): void => {
      // Read anew at each count, since settings and other projects' numbers may have changed
      // during the request. If three repositories need attention and one of them is hidden, the
      // number is 2.
      const { projects, repoAttention, set } = useStore.getState()
      const hidden = projects.find(({ id }) => id === projectId)?.settings.hiddenRepos ?? []
      const asking = last?.filter((repo) => !hidden.includes(repo.path) && needsAttention(repo))
      if (asking) set({ repoAttention: { ...repoAttention, [projectId]: asking.length } })
    }
    const poll = (): void => {
      kivo.repos.list(projectId).then(
        (repos) => {
          // A request cannot be called back. An answer that comes after the cleanup would
          // overwrite the number that the Repos view may have set since.
          if (stopped) return
          last = repos
          count()
        },
        // The number stays as it was until the next answer.
        () => undefined,
      )
    }
    // Git has to look at every file, and nobody sees the number of a hidden window.
    const pollIfSeen = (): void => {
      if (!document.hidden) poll()
    }
    // The first request goes out even in a hidden window; only the later ones wait until it is
    // seen.
    poll()
    const timer = setInterval(pollIfSeen, POLL_MS)
    document.addEventListener('visibilitychange', pollIfSeen)
    const unsubscribe = useStore.subscribe((state, before) => {
      // `count` itself changes the store and so calls this listener again. Comparing only
      // `projects` keeps that from going on forever.
      if (state.projects !== before.projects) count()
    })
    return () => {
      stopped = true
      clearInterval(timer)
      document.removeEventListener('visibilitychange', pollIfSeen)
      unsubscribe()
    }
  }, [projectId, active])
}
