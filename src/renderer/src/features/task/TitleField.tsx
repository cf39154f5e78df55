import { cn } from '../../lib/cn.ts'
import type { TaskTexts } from './useTaskTexts.ts'

export function TitleField({ texts, expanded }: { readonly texts: TaskTexts; readonly expanded: boolean }) {
  return (
    <input
      aria-label="Title"
      dir="auto"
      title={texts.title}
      value={texts.title}
      onChange={({ target }) => texts.setTitle(target.value)}
      onBlur={texts.save}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.currentTarget.blur()
      }}
      className={cn(
        '-mx-2 mt-0.5 block w-[calc(100%+16px)] truncate rounded-sm bg-transparent px-2 py-[3px] font-title outline-none',
        'transition-colors duration-(--t-fast) hover:bg-hover focus:bg-well focus:text-clip focus:inset-ring focus:inset-ring-accent',
        expanded ? 'text-xl tracking-[-0.015em]' : 'text-lg tracking-[-0.008em]',
      )}
    />
  )
}
