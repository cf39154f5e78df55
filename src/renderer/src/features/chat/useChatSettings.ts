import { useRef, useState } from 'react'
import type { AgentConfig, ChatMode, Project, ProjectSettingsData } from '../../../../shared/types.ts'
import { errorToast, toast } from '../../kit/toast.tsx'
import { isChatTurnBusy } from '../../store/chat/rules.ts'
import type { ChatStore } from '../../store/chat/state.ts'
import { readProject } from '../../store/projectRecords.ts'
import { useStore } from '../../store/useStore.ts'
import { chatNow } from './useChat.ts'

interface ChatSettings {
  readonly saving: 'mode' | 'model' | null
  /** True when the mode has been saved. */
  readonly applyMode: (mode: ChatMode) => Promise<boolean>
  readonly selectModel: (agent: AgentConfig) => void
}

/** Changes who answers in a project's chat, and what they may do. One change at a time. */
export function useChatSettings(chatStore: ChatStore, { id, path }: Project): ChatSettings {
  const [saving, setSaving] = useState<ChatSettings['saving']>(null)
  // A second press can come before the first has been drawn.
  const busy = useRef(false)

  const save = async (what: 'mode' | 'model', change: Partial<ProjectSettingsData>): Promise<boolean> => {
    if (busy.current) return false
    busy.current = true
    setSaving(what)
    try {
      await changeSettings(id, change)
      return true
    } catch (error) {
      errorToast(`Could not change chat ${what}`)(error)
      return false
    } finally {
      busy.current = false
      setSaving(null)
    }
  }

  return {
    saving,
    applyMode: async (chatMode) => {
      if (isChatTurnBusy(chatNow(chatStore, id)) || !(await save('mode', { chatMode }))) return false
      if (chatMode === 'agent') {
        toast.success('Agent mode enabled', {
          description: `Scoped to ${path}. Irreversible actions still require desktop approval.`,
        })
      } else {
        toast('Switched to Consult mode', {
          description:
            'New autonomous agent turns are stopped and agent follow-ups are paused. Pending approvals are kept.',
        })
      }
      return true
    },
    selectModel: (chatAgent) => {
      save('model', { chatAgent }).catch(errorToast('Could not change chat model'))
    },
  }
}

/** The window's copy can be old: a phone or an agent may have changed other settings meanwhile. */
async function changeSettings(projectId: string, change: Partial<ProjectSettingsData>): Promise<void> {
  const project = await readProject(projectId)
  if (!project) throw new Error('Project not found.')
  await useStore.getState().updateProject({ ...project, settings: { ...project.settings, ...change } })
}
