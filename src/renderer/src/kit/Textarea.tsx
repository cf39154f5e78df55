import { useImperativeHandle, useLayoutEffect, useRef, type ComponentProps } from 'react'
import { cn } from '../lib/cn.ts'
import { fieldFrame } from './field.ts'

export interface TextareaProps extends ComponentProps<'textarea'> {
  /** Without a frame of its own, for use inside a `Composer`. */
  readonly bare?: boolean
}

const BARE = 'block w-full min-w-0 bg-transparent px-2 py-1 text-sm/[18px] outline-none placeholder:text-faint'

export function Textarea({ bare = false, className, ref, ...rest }: TextareaProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  useImperativeHandle(ref, () => field.current!, [])
  useLayoutEffect(() => {
    // React writes the value there with each key. In the field's own one, the undo key would then take back one letter only.
    Object.defineProperty(field.current!, 'defaultValue', { value: '', writable: true })
  }, [])
  return (
    <textarea
      dir="auto"
      ref={field}
      className={cn(bare ? BARE : [fieldFrame, 'px-2.5 py-[7px]'], 'resize-none', className)}
      {...rest}
    />
  )
}
