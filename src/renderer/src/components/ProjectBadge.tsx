import { cn } from '../lib/cn.ts'

interface ProjectBadgeProps {
  readonly id: string
  readonly name: string
  readonly active?: boolean
}

/** A project's initials on a colour that is its own. */
export function ProjectBadge({ id, name, active = false }: ProjectBadgeProps) {
  const tone = hue(id)
  return (
    <span
      aria-hidden
      className={cn(
        'grid size-7 flex-none place-items-center rounded-[7px] text-cap font-bold tracking-[0.01em] text-white',
        !active && 'brightness-[0.86] saturate-[0.75]',
      )}
      style={{
        background: `linear-gradient(135deg, oklch(0.54 0.1 ${tone}), oklch(0.43 0.1 ${(tone + 50) % 360}))`,
        boxShadow: active ? `0 2px 12px -2px oklch(0.54 0.12 ${tone} / 0.6)` : undefined,
      }}
    >
      {initials(name)}
    </span>
  )
}

export function initials(name: string): string {
  const [first = '?', second] = name
    .replace(/[-_.]/g, ' ')
    .split(/\s+/)
    .filter((part) => part !== '')
    .map((part) => Array.from(part))
  return `${first[0]}${second?.[0] ?? first[1] ?? ''}`.toUpperCase()
}

/** The same for a project in every window. */
export function hue(id: string): number {
  let value = 0
  for (let at = 0; at < id.length; at++) value = (value * 31 + id.charCodeAt(at)) % 360
  return value
}
