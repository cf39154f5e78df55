import type { ReactNode, Ref } from 'react'

/** Two buttons of one variant as one: the action, and a chevron that offers its other forms. */
export function SplitButton({ ref, children }: { readonly ref?: Ref<HTMLElement>; readonly children: ReactNode }) {
  return (
    <span ref={ref} className="inline-flex gap-px *:first:rounded-r-none *:last:w-6 *:last:rounded-l-none *:last:px-0">
      {children}
    </span>
  )
}
