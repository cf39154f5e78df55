import { CircleCheck, CloudUpload, Rocket } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { cutFront, errorText } from '../../../../shared/texts.ts'
import { applyFollowUp } from '../../../../shared/applyFollowUp.ts'
import type { Project, RepoActionResult, Task } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { DialogFoot } from '../../kit/DialogFoot.tsx'
import { Notice } from '../../kit/Notice.tsx'
import { OutputBlock } from '../../kit/OutputBlock.tsx'
import { toast } from '../../kit/toast.tsx'
import { plainOutput } from '../../lib/plainOutput.ts'
import { useStickToEnd } from '../../lib/useStickToEnd.ts'

const MAX_OUTPUT = 204_800

interface AppliedViewProps {
  readonly task: Task
  readonly project: Project
  /** Where it has landed. */
  readonly branch: string
  /** Empty when main held the changes already. */
  readonly commit: string
  readonly note: string | undefined
  readonly onClose: () => void
}

/** The task has landed. Its repository can be pushed and deployed from here. */
export function AppliedView({ task, project, branch, commit, note, onClose }: AppliedViewProps) {
  const { repoPath, canPush, canDeploy } = applyFollowUp(task.repo, project.settings)
  const push = useFollowUp(async (repository) => {
    const { ok, message } = await kivo.repos.push(project.id, repository).catch(asRefusal)
    if (ok) toast.success('Pushed', { description: message })
    else toast.error('Push failed', { description: message, printed: true })
    return ok
  })
  const [output, setOutput] = useDeployOutput(project.id, repoPath)
  const deploy = useFollowUp(async (repository) => {
    setOutput('')
    const { ok, message } = await kivo.repos.deploy(project.id, repository).catch(asRefusal)
    if (message !== '') setOutput(message)
    if (ok) toast.success('Deployed')
    else toast.error('Deployment failed')
    return ok
  })
  const outputBlock = useRef<HTMLPreElement>(null)
  useStickToEnd(outputBlock, output)

  return (
    <>
      <p className="flex items-center gap-2">
        <CircleCheck size={16} aria-hidden className="flex-none text-success" />
        <span className="wrap-anywhere select-text">
          Applied to {branch}
          {commit !== '' && ' as '}
          <span className="machine">{commit}</span>
        </span>
      </p>
      {note !== undefined && <Notice className="mt-3 select-text">{note}</Notice>}
      <OutputBlock ref={outputBlock} hidden={output === ''} className="mt-3 max-h-[230px]">
        {plainOutput(output)}
      </OutputBlock>
      <DialogFoot>
        {canPush && (
          <Button
            icon={<CloudUpload />}
            busy={push.state === 'running'}
            disabled={push.state === 'done'}
            onClick={() => push.start(repoPath)}
          >
            {push.state === 'done' ? 'Pushed' : 'Push'}
          </Button>
        )}
        {canDeploy && (
          <Button
            icon={<Rocket />}
            busy={deploy.state === 'running'}
            disabled={deploy.state === 'done'}
            onClick={() => deploy.start(repoPath)}
          >
            {deploy.state === 'done' ? 'Deployed' : 'Deploy'}
          </Button>
        )}
        <Button variant="primary" onClick={onClose}>
          Close
        </Button>
      </DialogFoot>
    </>
  )
}

interface FollowUp {
  readonly state: 'idle' | 'running' | 'done'
  readonly start: (repoPath: string | null) => void
}

/** A step that is done once; after a failure it can be tried again. The work tells the user how it went. */
function useFollowUp(work: (repoPath: string) => Promise<boolean>): FollowUp {
  const [state, setState] = useState<FollowUp['state']>('idle')
  const start = (repoPath: string | null): void => {
    if (repoPath === null || state !== 'idle') return
    setState('running')
    work(repoPath).then(
      (ok) => setState(ok ? 'done' : 'idle'),
      () => setState('idle'),
    )
  }
  return { state, start }
}

function asRefusal(error: unknown): RepoActionResult {
  return { ok: false, message: errorText(error) }
}

/** What a deployment of the repository prints, as it comes. */
function useDeployOutput(
  projectId: string,
  repoPath: string | null,
): readonly [output: string, replace: (text: string) => void] {
  const [output, setOutput] = useState('')
  useEffect(
    () =>
      kivo.on.deployOutput((piece) => {
        if (piece.projectId !== projectId || piece.repoPath !== repoPath) return
        setOutput((text) => cutFront(text + piece.data, MAX_OUTPUT))
      }),
    [projectId, repoPath],
  )
  return [output, (text) => setOutput(cutFront(text, MAX_OUTPUT))]
}
