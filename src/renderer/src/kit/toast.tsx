import { CircleCheck, CircleX, Info, TriangleAlert, X } from 'lucide-react'
import { useEffect, useRef, useState, type MouseEvent, type ReactNode } from 'react'
import { toast as host, Toaster } from 'sonner'
import { errorText } from '../../../shared/texts.ts'
import { cn } from '../lib/cn.ts'
import { reasonFirst } from '../lib/format.ts'
import { Button } from './Button.tsx'

interface ToastOptions {
  readonly description?: string | undefined
  readonly action?: { readonly label: string; readonly onClick: () => void }
  /** What a program has printed: a long one shows its end first, where the reason is, without empty lines. */
  readonly printed?: boolean
}

/** Gives what takes it away again. */
type Show = (title: string, options?: ToastOptions) => () => void

const kind =
  (icon?: ReactNode, stays?: 'always' | 'when long'): Show =>
  (title, options = {}) => {
    const draw = (id: string | number) => (
      <Toast
        icon={icon}
        title={title}
        {...options}
        close={() => host.dismiss(id)}
        pinned={stays === 'always'}
        {...(stays === 'when long' && { stay: () => host.custom(draw, { id, duration: Infinity }) })}
      />
    )
    const shown = host.custom(draw, stays === 'always' ? { duration: Infinity } : {})
    return () => void host.dismiss(shown)
  }

/** Tells of something that happened elsewhere. */
export const toast: Show & Readonly<Record<'info' | 'success' | 'warning' | 'error', Show>> = Object.assign(kind(), {
  info: kind(<Info className="text-accent" />),
  success: kind(<CircleCheck className="text-success" />),
  /** For what the user still has to do, and would learn nowhere else. */
  warning: kind(<TriangleAlert className="text-waiting" />, 'always'),
  error: kind(<CircleX className="text-failed" />, 'when long'),
})

/** Gives what tells of an error: `.catch(errorToast('Could not copy'))`. */
export function errorToast(title: string): (error: unknown) => () => void {
  return (error) => toast.error(title, { description: errorText(error) })
}

interface ToastProps extends ToastOptions {
  readonly icon: ReactNode
  readonly title: string
  readonly close: () => void
  /** Stays until it is dismissed. */
  readonly pinned: boolean
  /** Keeps it until it is dismissed; called when there is more to read than fits. */
  readonly stay?: () => void
}

function Toast({ icon, title, description, action, printed = false, close, pinned, stay }: ToastProps) {
  const text = useRef<HTMLParagraphElement>(null)
  // Git explains at length after its reason.
  const atEnd = printed && !description?.includes('\nhint: ')
  useEffect(() => {
    if (atEnd) text.current?.scrollTo({ top: text.current.scrollHeight })
  }, [atEnd])
  const [stays, setStays] = useState(pinned)
  useEffect(() => {
    if (stays || !stay || !text.current || text.current.scrollHeight <= text.current.clientHeight) return
    setStays(true)
    stay()
  }, [stays, stay])
  return (
    <div className="group relative flex w-[356px] gap-2.5 font-sans text-base rounded-md bg-pop px-[13px] pt-[11px] pb-3 text-fg shadow-pop">
      {icon !== undefined && <span className="mt-[2.5px] flex-none">{icon}</span>}
      <div className="min-w-0 flex-1 wrap-anywhere">
        <h4 className="line-clamp-2 font-title">{title}</h4>
        {description && (
          <p ref={text} className="max-h-[119px] overflow-y-auto text-sm whitespace-pre-line text-muted select-text">
            {reasonFirst(printed ? description.replace(/\n\s*\n/g, '\n') : description)}
          </p>
        )}
      </div>
      {action && (
        <Button
          size="sm"
          onMouseDown={keepFocus}
          onClick={() => {
            action.onClick()
            close()
          }}
        >
          {action.label}
        </Button>
      )}
      {/* It may lie over what the user wants to press, and stays while the pointer rests on it. */}
      <button
        type="button"
        title="Dismiss"
        aria-label="Dismiss"
        onMouseDown={keepFocus}
        onClick={close}
        className={cn(
          'absolute -top-1.5 -left-1.5 grid size-[18px] place-items-center rounded-full bg-raised text-fg shadow-pop',
          !stays && 'opacity-0 group-hover:opacity-100 focus-visible:opacity-100',
        )}
      >
        <X size={12} />
      </button>
    </div>
  )
}

/** Whoever writes goes on writing, and the notice stays where it is pressed. */
function keepFocus(event: MouseEvent): void {
  event.preventDefault()
}

/** Where toasts appear. Stands once in the window. */
export function ToastHost() {
  return (
    <Toaster
      position="bottom-right"
      gap={8}
      offset={12}
      expand
      visibleToasts={4}
      style={{ zIndex: 'var(--z-toast)' }}
    />
  )
}
