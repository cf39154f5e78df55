import type { ChatActivity } from '../../../../../shared/types.ts'
import { cn } from '../../../lib/cn.ts'
import { Disclosure } from '../Disclosure.tsx'

/** All that a reply has told of its work. */
export function Activity({ activity }: { readonly activity: readonly ChatActivity[] }) {
  return (
    <Disclosure title={`Activity (${activity.length})`} className="mt-2">
      <ul className="mt-[5px] max-h-[118px] overflow-y-auto rounded-sm bg-well px-3 py-2 font-mono text-[11px]/[17px] text-muted select-text [font-variant-ligatures:none]">
        {activity.map(({ kind, text, ts }, at) => (
          // The list only ever grows at its end.
          <li
            key={`${ts} ${at}`}
            className={cn('wrap-anywhere whitespace-pre-wrap', kind === 'error' && 'text-failed')}
          >
            {text}
          </li>
        ))}
      </ul>
    </Disclosure>
  )
}
