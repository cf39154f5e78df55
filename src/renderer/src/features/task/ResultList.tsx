import type { TaskResult } from '../../../../shared/types.ts'
import { PathText } from '../../kit/PathText.tsx'
import { cn } from '../../lib/cn.ts'

interface ResultListProps {
  readonly results: readonly TaskResult[]
  readonly className?: string
}

/** What comes along although git ignores it, and what of it doesn’t. */
export function ResultList({ results, className }: ResultListProps) {
  const rows = results.flatMap((result) => {
    const { path, place = path, former, left } = result
    const row = { place, left, note: noteOn(result) }
    return former === undefined ? [row] : [row, { place: former, left, note: 'your earlier one' }]
  })
  return (
    <ul className={cn('text-sm', className)}>
      {rows.map(({ place, left, note }) => (
        <li key={`${place} ${left}`} className="flex h-6 items-center gap-3">
          <PathText title={place} className={cn('machine mr-auto', left === undefined ? 'text-soft' : 'text-faint')}>
            {place}
          </PathText>
          <span className={cn('flex-none', left === undefined ? 'text-faint' : 'text-waiting')}>{note}</span>
        </li>
      ))}
    </ul>
  )
}

function noteOn({ files, place, left }: TaskResult): string {
  const count = files === undefined ? [] : [`${files} ${files === 1 ? 'file' : 'files'}`]
  const fate = left === undefined ? (place === undefined ? [] : ['its place was taken']) : [`not brought: ${left}`]
  return [...count, ...fate].join(' · ')
}
