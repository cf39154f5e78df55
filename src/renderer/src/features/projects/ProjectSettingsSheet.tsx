/*
 * Shows the settings of the active project in a sheet and saves them as one draft. The outer
 * component decides which project is shown and when a fresh body is mounted; the body hands one
 * shared draft to its sections, which edit it, and nothing is stored until Save changes is
 * pressed. The chat turn lock feeds into both the button and the save itself. Next to the draft,
 * the project's record and its context files are read anew, with the facts in the old record
 * standing in until the answer comes.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import type { Project, ProjectContext } from '../../../../shared/types.ts'
import { askToDiscard } from '../../kit/ask.tsx'
import { Button } from '../../kit/Button.tsx'
import { Sheet } from '../../kit/Sheet.tsx'
import { Tabs } from '../../kit/Tabs.tsx'
import { errorToast, toast } from '../../kit/toast.tsx'
import { useErrorToast } from '../../kit/useErrorToast.ts'
import { shortPath } from '../../lib/format.ts'
import { inBackground } from '../../lib/inBackground.ts'
import { useAnswer } from '../../lib/useAnswer.ts'
import { useOneAtATime } from '../../kit/useOneAtATime.ts'
import { readProject, showProject } from '../../store/projectRecords.ts'
import { useActiveProject, useStore } from '../../store/useStore.ts'
import { AgentsSection, KnowledgeSections } from './settings/AgentSections.tsx'
import { ChatSection } from './settings/ChatSection.tsx'
import { ContextFilesSection } from './settings/ContextFilesSection.tsx'
import { DangerSection } from './settings/DangerSection.tsx'
import { GeneralSection, type FolderFacts } from './settings/GeneralSection.tsx'
import { PipelineSection } from './settings/PipelineSection.tsx'
import { isBadDocsDir } from './settings/projectEdits.ts'
import { RepositoriesSection } from './settings/RepositoriesSection.tsx'
import { useChatTurnLock } from './settings/useChatTurnLock.ts'
import { useProjectDraft } from './settings/useProjectDraft.ts'

/**
 * A snapshot of what the sheet shows. It outlives the store's own state, so that a closing sheet
 * still has a project to draw.
 */
interface Opening {
  readonly open: boolean
  readonly project: Project | null
  /**
   * Goes up by one with each opening and serves as the React key of the body.
   */
  readonly count: number
}

/** How agents work on the active project. */
export function ProjectSettingsSheet() {
  const active = useActiveProject()
  const open = useStore((state) => state.settingsOpen) && active !== null
  // Every opening begins anew; the last one keeps its project until the sheet has gone.
  const [shown, setShown] = useState<Opening>({ open: false, project: null, count: 0 })
  // State is set while rendering, so React renders again before anything is drawn. The condition
  // has to be false after the update, or this would loop. Opening takes the count from 0 to 1; a
  // new project object during that opening replaces the project but leaves the count at 1, so the
  // body keeps its state; closing changes neither count nor project.
  if (shown.open !== open || (open && shown.project !== active)) {
    setShown({
      open,
      project: open ? active : shown.project,
      count: shown.count + Number(open && !shown.open),
    })
  }
  // Nothing is mounted before the first opening. A new key throws the old body away, and with it
  // the chosen tab and what was unfolded.
  return shown.project && <SettingsBody key={shown.count} open={shown.open} project={shown.project} />
}

function SettingsBody({ open, project }: { readonly open: boolean; readonly project: Project }) {
  const [tab, setTab] = useState<'general' | 'repos'>('general')
  const draft = useProjectDraft(project)
  const context = useProjectContext(project.id)
  // With null there is no project to watch, which is the case while the sheet is closing.
  const chatTurn = useChatTurnLock(open ? project.id : null)
  // An unset mode counts as consult on both sides, so unset against consult is no change, while
  // unset against agent is one.
  const modeChanged = (draft.settings.chatMode ?? 'consult') !== (project.settings.chatMode ?? 'consult')
  const modeBlocked = modeChanged && chatTurn.locked
  // Held here because the repositories section is unmounted when the other tab shows; a scan under
  // way is still known when it comes back.
  const scan = useOneAtATime()
  const content = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    // The element that scrolls is the parent, which belongs to the sheet. Doing this before the
    // paint keeps the new tab from flashing at the old tab's scroll position.
    if (content.current?.parentElement) content.current.parentElement.scrollTop = 0
  }, [tab])
  const hidden = project.settings.hiddenRepos?.length ?? 0
  // Drops the draft without a question. The Close button calls this directly; only the ways out
  // that the sheet reports through onClose go by leave.
  const close = (): void => {
    draft.discard()
    useStore.getState().set({ settingsOpen: false })
  }
  // The key is pressed by habit, to leave a field, and a press beside the sheet happens.
  const leave = (): void => {
    if (!draft.dirty) {
      close()
      return
    }
    inBackground(askToDiscard('Your changes to the project settings are lost.').then((agreed) => agreed && close()))
  }
  const save = (): void => {
    // Asked again at the press, because the lock known from the last render may be behind. Only a
    // change of mode is held back; other settings can be saved during a turn.
    if (modeChanged && chatTurn.isLockedNow()) {
      toast.error('Cannot change chat mode while a chat turn is running or finalizing.')
      return
    }
    draft.save().then(() => toast.success('Settings saved'), errorToast('Could not save settings'))
  }
  return (
    <Sheet
      open={open}
      onClose={leave}
      title="Project settings"
      description={
        <span title={project.path} className="machine text-faint">
          {shortPath(project.path)}
        </span>
      }
      tabs={
        <Tabs
          label="Project settings"
          value={tab}
          onChange={setTab}
          tabs={[
            { id: 'general', label: 'General' },
            { id: 'repos', label: 'Repositories', ...(hidden > 0 && { note: `${hidden} hidden` }) },
          ]}
        />
      }
      foot={
        <>
          <p role="status" className="mr-auto text-sm text-waiting">
            {modeBlocked
              ? 'Finish the running chat turn before saving chat mode changes'
              : draft.dirty && 'Unsaved changes'}
          </p>
          <Button onClick={close}>Close</Button>
          <Button
            variant="primary"
            disabled={!draft.dirty || modeBlocked || isBadDocsDir(draft.settings)}
            onClick={save}
          >
            Save changes
          </Button>
        </>
      }
    >
      <div ref={content}>
        {/* What is unfolded there stays so while the other tab shows. */}
        <div hidden={tab !== 'general'}>
          <GeneralSection draft={draft} folder={context ?? knownFolder(project)} />
          <ChatSection project={project} draft={draft} modeLocked={chatTurn.locked} />
          <KnowledgeSections draft={draft} />
          <AgentsSection draft={draft} />
          <PipelineSection draft={draft} />
          <ContextFilesSection context={context} onDemand={draft.settings.projectTools !== false} />
          <DangerSection project={project} draft={draft} />
        </div>
        {tab === 'repos' && <RepositoriesSection project={project} draft={draft} scan={scan} />}
      </div>
    </Sheet>
  )
}

/** What the project's record tells of its folder until that has been read: nothing moves when the answer comes. */
function knownFolder({ settings: { repos } }: Project): FolderFacts | null {
  // Repos of '.' and 'api' give a folder that is a git repository itself; 'api' alone gives one
  // that is not. A record without repos gives null.
  return repos ? { isGitRepo: repos.includes('.'), repos } : null
}

/** What the sheet shows of the project beside the window's record, which is brought up to date first. */
function useProjectContext(projectId: string): ProjectContext | null {
  // Run for its effect on the store, so only its error is used. If no project comes back, the
  // record in the window stays as it is.
  const record = useAnswer(async () => {
    const project = await readProject(projectId)
    if (project) showProject(project)
  }, [projectId])
  const context = useAnswer(() => kivo.projects.context(projectId), [projectId])
  // One message covers both reads; when both fail, the record's error is the one shown.
  useErrorToast('Could not read the project', record.error ?? context.error)
  return context.answer ?? null
}
