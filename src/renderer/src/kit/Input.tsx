import type { ComponentProps } from 'react'
import { cn } from '../lib/cn.ts'
import { fieldFrame } from './field.ts'

/** `aria-invalid` turns the frame red; say why in a `FieldError` below. */
export function Input({ className, ...rest }: ComponentProps<'input'>) {
  return <input dir="auto" className={cn(fieldFrame, 'h-(--h-md) px-2.5', className)} {...rest} />
}
