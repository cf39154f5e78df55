import { X } from 'lucide-react'
import { AnimatePresence, motion, useIsPresent } from 'motion/react'
import { useId, useRef, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../lib/cn.ts'
import { Button } from './Button.tsx'
import { useModalFocus } from './modalFocus.ts'
import { useOverlay } from './overlays.ts'

export interface SheetProps {
  readonly open: boolean
  readonly onClose: () => void
  /** Escape, where that should do something else than `onClose`. */
  readonly onEscape?: () => void
  readonly title: ReactNode
  readonly description?: ReactNode
  /** `Tabs` below the title. */
  readonly tabs?: ReactNode
  readonly children: ReactNode
  /** Notes and actions; stays in sight. */
  readonly foot?: ReactNode
}

/** Long settings at the right edge of the window. */
export function Sheet({ open, ...panel }: SheetProps) {
  return createPortal(<AnimatePresence>{open && <SheetPanel {...panel} />}</AnimatePresence>, document.body)
}

function SheetPanel({
  onClose,
  onEscape = onClose,
  title,
  description,
  tabs,
  children,
  foot,
}: Omit<SheetProps, 'open'>) {
  const panel = useRef<HTMLElement>(null)
  const titleId = useId()
  const present = useIsPresent()
  useOverlay(present, onEscape)
  useModalFocus(panel, present)
  return (
    <motion.div
      className={cn(
        'fixed inset-0 z-(--z-sheet) bg-backdrop backdrop-blur-(--backdrop-blur)',
        !present && 'pointer-events-none',
      )}
      initial={{ opacity: 0 }}
      animate={{ opacity: 1 }}
      exit={{ opacity: 0 }}
      transition={{ duration: 0.24 }}
      onMouseDown={(event) => {
        if (event.target === event.currentTarget) onClose()
      }}
    >
      <motion.section
        ref={panel}
        role="dialog"
        aria-modal
        aria-labelledby={titleId}
        tabIndex={-1}
        className="absolute inset-y-2 right-2 flex w-[680px] max-w-[calc(100vw-16px)] flex-col overflow-hidden rounded-lg bg-pop shadow-dialog outline-none"
        initial={{ x: 40 }}
        animate={{ x: 0 }}
        exit={{ x: 40 }}
        transition={{ type: 'spring', stiffness: 380, damping: 38 }}
      >
        <header className="px-5 pt-3.5 pb-2">
          <h2 id={titleId} className="pr-8 text-lg font-title">
            {title}
          </h2>
          {description !== undefined && <div className="truncate pr-8">{description}</div>}
        </header>
        {tabs !== undefined && <div className="px-2 [&>*]:h-[34px] [&>*]:border-0">{tabs}</div>}
        <div className="min-h-0 flex-1 overflow-y-auto border-t border-line px-5 pt-1">{children}</div>
        {foot !== undefined && (
          <footer data-sheet-foot className="flex items-center gap-2 border-t border-line py-2.5 pr-3.5 pl-5">
            {foot}
          </footer>
        )}
        <Button
          variant="ghost"
          size="icon"
          title="Close"
          className="absolute top-3 right-3"
          icon={<X />}
          onClick={onClose}
        />
      </motion.section>
    </motion.div>
  )
}
