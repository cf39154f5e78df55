/*
 * Says what the application does and offers a single button, which starts adding a project folder
 * through `addProject`. It keeps no state and takes no props; `TabScreen` shows it as long as it
 * is given no project.
 */
import { FolderPlus } from 'lucide-react'
import { Button } from '../kit/Button.tsx'
import { addProject } from '../store/addProject.ts'

export function Welcome() {
  return (
    <div className="grid h-full place-content-center justify-items-center px-8 pb-12 text-center">
      <h1 className="text-xl font-title tracking-[-0.015em]">Your agent team</h1>
      <p className="mt-2 max-w-[56ch] text-muted">
        Add a project folder, write tasks, and let an orchestrator hand them to Claude, ChatGPT, Gemini and Cursor
        workers. Each task gets its own git worktree, a reviewer, and an{' '}
        <strong className="text-fg">Apply to main</strong> button when you are happy.
      </p>
      <Button variant="gradient" className="mt-5" icon={<FolderPlus />} onClick={addProject}>
        Add project folder
      </Button>
    </div>
  )
}
