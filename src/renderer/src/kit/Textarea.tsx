import type { ComponentProps } from 'react'
import { cn } from '../lib/cn.ts'
import { fieldFrame } from './field.ts'

export interface TextareaProps extends ComponentProps<'textarea'> {
  /** Without a frame of its own, for use inside a `Composer`. */
  readonly bare?: boolean
}

const BARE = 'block w-full min-w-0 bg-transparent px-2 py-1 text-sm/[18px] outline-none placeholder:text-faint'

export function Textarea({ bare = false, className, ...rest }: TextareaProps) {
  return (
    <textarea
      // React would write the value there with each key, and the undo key then takes back that one letter.
      defaultValue=""
      className={cn(bare ? BARE : [fieldFrame, 'px-2.5 py-[7px]'], 'resize-none', className)}
      {...rest}
    />
  )
}
