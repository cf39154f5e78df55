import { X } from 'lucide-react'
import { AnimatePresence, motion, useIsPresent } from 'motion/react'
import { useId, useRef, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../lib/cn.ts'
import { Button } from './Button.tsx'
import { useModalFocus } from './modalFocus.ts'
import { useOverlay } from './overlays.ts'

export interface DialogProps {
  readonly open: boolean
  /** Escape, a press beside the panel, or the close button. The owner decides whether it may close now. */
  readonly onClose: () => void
  readonly title?: ReactNode
  readonly description?: ReactNode
  readonly children?: ReactNode
  /** A `DialogFoot`. */
  readonly foot?: ReactNode
  /** 520 for a decision, 600 to apply, 680 for a new task. */
  readonly width?: 520 | 600 | 680
  /** Over what else it may lie. */
  readonly layer?: keyof typeof LAYERS
  readonly className?: string
}

const LAYERS = { dialog: 'z-(--z-dialog)', settings: 'z-(--z-settings)', ask: 'z-(--z-ask)' }

export function Dialog({ open, ...panel }: DialogProps) {
  return createPortal(<AnimatePresence>{open && <DialogPanel {...panel} />}</AnimatePresence>, document.body)
}

function DialogPanel({
  onClose,
  title,
  description,
  children,
  foot,
  width = 520,
  layer = 'dialog',
  className,
}: Omit<DialogProps, 'open'>) {
  const panel = useRef<HTMLElement>(null)
  const titleId = useId()
  const present = useIsPresent()
  useOverlay(present, onClose)
  useModalFocus(panel, present)
  const hasHead = title !== undefined || description !== undefined
  return (
    <motion.div
      className={cn(
        'fixed inset-0 bg-backdrop backdrop-blur-(--backdrop-blur)',
        LAYERS[layer],
        !present && 'pointer-events-none',
      )}
      initial={{ opacity: 0 }}
      animate={{ opacity: 1 }}
      exit={{ opacity: 0 }}
      transition={{ duration: 0.18 }}
      onMouseDown={(event) => {
        if (event.target === event.currentTarget) onClose()
      }}
    >
      <motion.section
        ref={panel}
        role="dialog"
        aria-modal
        aria-labelledby={title === undefined ? undefined : titleId}
        tabIndex={-1}
        className={cn(
          'absolute top-[12%] left-1/2 flex max-h-[80%] max-w-[calc(100vw-32px)] flex-col rounded-lg bg-pop px-5 pt-[18px] pb-4 shadow-dialog outline-none',
          className,
        )}
        style={{ width, x: '-50%' }}
        initial={{ scale: 0.97, y: -6 }}
        animate={{ scale: 1, y: 0 }}
        exit={{ scale: 0.98 }}
        transition={{ duration: 0.18, ease: [0.2, 0.8, 0.2, 1] }}
      >
        {title !== undefined && (
          <h2 id={titleId} className="pr-8 text-lg font-title tracking-[-0.006em] wrap-anywhere">
            {title}
          </h2>
        )}
        {description !== undefined && (
          <p className="mt-0.5 pr-8 wrap-anywhere whitespace-pre-line text-muted">{description}</p>
        )}
        {children !== undefined && (
          <div className={cn('-mx-5 min-h-0 flex-1 overflow-y-auto px-5', hasHead && 'mt-3.5')}>{children}</div>
        )}
        {foot}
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
