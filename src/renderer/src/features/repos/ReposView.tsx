import type { Project } from '../../../../shared/types.ts'
import { EmptyState } from '../../components/EmptyState.tsx'

export function ReposView({ project }: { readonly project: Project }) {
  return <EmptyState className="h-full">The repositories of {project.name} show here with the next build.</EmptyState>
}
