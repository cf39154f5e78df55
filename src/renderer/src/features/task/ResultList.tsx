import type { TaskResult } from '../../../../shared/types.ts'
import { PathText } from '../../kit/PathText.tsx'
import { cn } from '../../lib/cn.ts'

interface ResultListProps {
  readonly results: readonly TaskResult[]
  readonly className?: string
}

/** What comes along although git ignores it, and what of it doesn’t. */
export function ResultList({ results, className }: ResultListProps) {
  return (
    <ul className={cn('text-sm', className)}>
      {results.map((result) => {
        const { path, place = path, left } = result
        return (
          <li key={`${place} ${left}`} className="flex h-6 items-center gap-3">
            <PathText title={place} className={cn('machine mr-auto', left === undefined ? 'text-soft' : 'text-faint')}>
              {place}
            </PathText>
            <span className={cn('flex-none', left === undefined ? 'text-faint' : 'text-waiting')}>
              {noteOn(result)}
            </span>
          </li>
        )
      })}
    </ul>
  )
}

function noteOn({ files, place, left }: TaskResult): string {
  const count = files === undefined ? [] : [`${files} ${files === 1 ? 'file' : 'files'}`]
  const fate = left === undefined ? (place === undefined ? [] : ['its place was taken']) : [`not brought: ${left}`]
  return [...count, ...fate].join(' · ')
}
