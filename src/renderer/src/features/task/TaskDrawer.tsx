import { AnimatePresence, motion } from 'motion/react'
import type { Task } from '../../../../shared/types.ts'
import { cn } from '../../lib/cn.ts'
import { useStore } from '../../store/useStore.ts'
import { DrawerContent } from './DrawerContent.tsx'
import { useAttachmentImages } from './useAttachmentImages.ts'

/** The selected task, beside the board or over it. */
export function TaskDrawer() {
  const task = useStore(({ selectedTaskId, tasks }) => (selectedTaskId === null ? undefined : tasks[selectedTaskId]))
  const expanded = useStore((state) => state.drawerExpanded)
  return (
    // On its way out the drawer takes no room, so that the board moves once.
    <AnimatePresence mode="popLayout">
      {task && (
        <motion.aside
          key="drawer"
          aria-label="Task details"
          initial={{ opacity: 0, x: 40 }}
          animate={{ opacity: 1, x: 0 }}
          exit={{ opacity: 0, x: 40 }}
          transition={{ duration: 0.24, ease: [0.2, 0.8, 0.2, 1] }}
          className={cn(
            'z-(--z-drawer) flex min-h-0 flex-col bg-canvas',
            expanded ? 'absolute inset-0 top-(--tabbar)' : 'w-(--drawer) flex-none border-l border-line-strong',
          )}
        >
          <OpenDrawer task={task} expanded={expanded} />
        </motion.aside>
      )}
    </AnimatePresence>
  )
}

/** Pictures that have been loaded stay for as long as the drawer does; all else belongs to one task. */
function OpenDrawer({ task, expanded }: { readonly task: Task; readonly expanded: boolean }) {
  const images = useAttachmentImages(task)
  return <DrawerContent key={task.id} task={task} expanded={expanded} images={images} />
}
