import type { DocumentEntry, Project } from '../../../../shared/types.ts'
import type { NewTaskPrefill } from '../../store/state.ts'

/** Longer plans are read from the project folder. */
const MAX_INLINE = 90_000

/** The task that carries a plan out, for the user to look over. */
export function taskFromPlan(
  { path: folder }: Pick<Project, 'path'>,
  { path, title }: Pick<DocumentEntry, 'path' | 'title'>,
  text: string,
): NewTaskPrefill {
  const plan =
    text.length <= MAX_INLINE
      ? text
      : `Read the full Markdown document in the project folder at \`${folder}\` before implementing it.`
  return { title, description: `Implement the plan in \`${path}\`.\n\n${plan}`, mode: 'implement' }
}
