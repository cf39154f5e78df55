import { MessageSquare } from 'lucide-react'
import type { Project } from '../../../../shared/types.ts'
import { EmptyState } from '../../kit/EmptyState.tsx'

export function ChatView({ project }: { readonly project: Project }) {
  return (
    <EmptyState icon={<MessageSquare size={20} />} className="h-full">
      The chat about {project.name} is not part of this version yet.
    </EmptyState>
  )
}
