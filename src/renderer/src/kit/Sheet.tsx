import { useId, type ReactNode } from 'react'
import { Modal } from './Modal.tsx'

interface SheetProps {
  readonly open: boolean
  /** Escape, a press beside the panel, or the close button. The owner decides whether it may close now. */
  readonly onClose: () => void
  readonly title: ReactNode
  readonly description: ReactNode
  /** `Tabs` below the title. */
  readonly tabs?: ReactNode
  readonly children: ReactNode
  /** Notes and actions; stays in sight. */
  readonly foot?: ReactNode
}

/** Long settings at the right edge of the window. */
export function Sheet({ open, onClose, title, description, tabs, children, foot }: SheetProps) {
  const titleId = useId()
  const descriptionId = useId()
  return (
    <Modal
      open={open}
      onClose={onClose}
      labelledBy={titleId}
      describedBy={descriptionId}
      backdrop="z-(--z-sheet) duration-(--t-slow)"
      className="inset-y-2 right-2 w-[680px] max-w-[calc(100vw-16px)] overflow-hidden transition-[translate] duration-(--t-spring) ease-spring starting:translate-x-10"
      leaving="translate-x-10"
    >
      <div className="px-5 pt-3.5 pb-2">
        <h2 id={titleId} className="pr-8 text-lg font-title">
          {title}
        </h2>
        <div id={descriptionId} className="truncate pr-8">
          {description}
        </div>
      </div>
      {tabs !== undefined && <div className="px-2 [&>*]:h-[34px] [&>*]:border-0">{tabs}</div>}
      <div className="min-h-0 flex-1 overflow-y-auto border-t border-line px-5 pt-1">{children}</div>
      {foot !== undefined && (
        <div data-sheet-foot className="flex items-center gap-2 border-t border-line py-2.5 pr-3.5 pl-5">
          {foot}
        </div>
      )}
    </Modal>
  )
}
