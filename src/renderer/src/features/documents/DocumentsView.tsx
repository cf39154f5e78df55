import type { Project } from '../../../../shared/types.ts'
import { EmptyState } from '../../components/EmptyState.tsx'

export function DocumentsView({ project }: { readonly project: Project }) {
  return <EmptyState className="h-full">The documents of {project.name} show here with the next build.</EmptyState>
}
