/*
 * Decides which tabs the drawer of a task offers and which one is open. Both functions read the
 * task through taskFacts, so the same needsInput that adds the input tab also preselects it. The
 * choice is kept in React state beside the facts it was made under, and gives way to the default
 * once these change.
 */
import { Activity, CircleQuestionMark, FileDiff, ListChecks, ShieldQuestionMark } from 'lucide-react'
import { useState } from 'react'
import type { Task } from '../../../../shared/types.ts'
import type { TabItem } from '../../kit/Tabs.tsx'
import { isTaskPermissionRequest } from '../../lib/permissionRequest.ts'
import { taskFacts } from './taskFacts.ts'

export type DrawerTab = 'input' | 'output' | 'summary' | 'changes'

/** None for a plan at work: its output is all there is. */
export function drawerTabs(task: Task, changedFiles: number): readonly TabItem<DrawerTab>[] {
  const { isPlan, needsInput } = taskFacts(task)
  const permission = isTaskPermissionRequest(task)
  const input: TabItem<DrawerTab> = {
    id: 'input',
    label: permission ? 'Permission' : 'Question',
    icon: permission ? <ShieldQuestionMark /> : <CircleQuestionMark />,
    ask: true,
  }
  const output: TabItem<DrawerTab> = { id: 'output', label: 'Output', icon: <Activity /> }
  if (isPlan) return needsInput ? [input, output] : []
  return [
    ...(needsInput ? [input] : []),
    output,
    { id: 'summary', label: 'Summary', icon: <ListChecks /> },
    { id: 'changes', label: 'Changes', icon: <FileDiff />, count: changedFiles },
  ]
}

/** The tab that the user has chosen, until the task begins to ask or comes to its end. */
export function useDrawerTab(task: Task): readonly [DrawerTab, (tab: DrawerTab) => void] {
  const { needsInput, finished } = taskFacts(task)
  // A task in the review column that asks is also finished, so the question has to be tested
  // first.
  const defaultTab = needsInput ? 'input' : finished ? 'summary' : 'output'
  const [state, setState] = useState<{ tab: DrawerTab; needsInput: boolean; finished: boolean }>({
    tab: defaultTab,
    needsInput,
    finished,
  })
  // Set while rendering, so React starts over with the new tab before the old one is painted. A
  // user on 'changes' lands on 'summary' when the run ends in review.
  if (state.needsInput !== needsInput || state.finished !== finished) {
    setState({ tab: defaultTab, needsInput, finished })
  }
  return [state.tab, (tab) => setState((current) => ({ ...current, tab }))]
}
