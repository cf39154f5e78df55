/*
 * Draws one repository as a card that can be clicked and focused as a whole and holds further
 * buttons. As clicks bubble up to the card, the controls inside stop their own, or they would
 * choose the repository too. The card keeps no state about the repository: what to show comes in
 * as props, and what the user wants goes out through the callbacks.
 */
import { ArrowRight, EyeOff, Rocket, ScrollText } from 'lucide-react'
import type { RepoStatus } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { PathText } from '../../kit/PathText.tsx'
import { cn } from '../../lib/cn.ts'
import { useInSight } from '../../lib/useInSight.ts'
import { BranchName } from './BranchName.tsx'
import { RepoBadges } from './RepoBadges.tsx'

interface RepoCardProps {
  readonly repo: RepoStatus
  /** Its detail is open. */
  readonly active: boolean
  /**
   * Called for a click on the card and for Enter while the card itself has the focus.
   */
  readonly onClick: () => void
  readonly onHide: () => void
  readonly canDeploy: boolean
  readonly deploying: boolean
  /**
   * Independent of `canDeploy`: the output of an earlier run can be shown when there is no deploy
   * button.
   */
  readonly hasOutput: boolean
  readonly onShowOutput: () => void
  readonly onDeploy: () => void
}

/**
 * What is not taken out by name here ends up in `deployment` and goes to the deploy buttons as it
 * is.
 */
export function RepoCard({ repo, active, onClick, onHide, ...deployment }: RepoCardProps) {
  const card = useInSight<HTMLElement>(active)
  return (
    <article
      ref={card}
      aria-label={repo.name}
      aria-current={active || undefined}
      tabIndex={0}
      onClick={onClick}
      onKeyDown={(event) => {
        // Key presses on the inner buttons bubble up as well. Without the comparison, Enter on the
        // hide button would also open the card.
        if (event.key === 'Enter' && event.target === event.currentTarget) onClick()
      }}
      className={cn(
        'group relative min-w-0 rounded-md bg-card px-3 pt-[9px] pb-2.5 inset-ring inset-ring-line',
        'transition-colors duration-(--t-fast) hover:bg-card-hover focus-visible:-outline-offset-2',
        active && 'bg-[color-mix(in_srgb,var(--accent)_6%,var(--card))] inset-ring-accent',
      )}
    >
      <div className="flex items-center gap-3">
        <h3 title={repo.name} className="max-w-3/4 flex-none truncate font-title">
          {repo.name}
        </h3>
        {repo.path !== '.' && (
          <PathText
            title={repo.path}
            className="machine ml-auto text-faint group-has-[:focus-visible]:opacity-0 group-hover:opacity-0"
          >
            {repo.path}
          </PathText>
        )}
      </div>
      <p className="mt-0.5 mb-[7px] flex items-center gap-[5px]">
        <BranchName repo={repo} />
        {repo.upstream !== null && (
          <>
            <ArrowRight size={12} aria-label="→" className="flex-none text-faint" />
            <span title={repo.upstream} className="machine truncate text-faint">
              {repo.upstream}
            </span>
          </>
        )}
      </p>
      <div className="flex min-h-[26px] items-center gap-1.5">
        <div className="flex min-w-0 flex-1 flex-wrap items-center gap-[5px]">
          {repo.error === undefined ? (
            <RepoBadges repo={repo} />
          ) : (
            // It can hold the command that helps.
            <p
              className="cursor-auto text-sm wrap-anywhere text-failed select-text"
              onClick={(event) => {
                // Dragging over the message ends in a click, which would open or close the detail
                // just when the text is to be copied. A plain click selects nothing and goes on to
                // the card.
                if (!getSelection()?.isCollapsed) event.stopPropagation()
              }}
            >
              {repo.error}
            </p>
          )}
        </div>
        <DeployButtons broken={repo.error !== undefined} {...deployment} />
      </div>
      <Button
        variant="ghost"
        size="icon-sm"
        title="Hide this repository"
        icon={<EyeOff />}
        onClick={(event) => {
          // Keeps the click from choosing the repository that is being hidden.
          event.stopPropagation()
          onHide()
        }}
        className="absolute top-1.5 right-1.5 opacity-0 group-has-[:focus-visible]:opacity-100 group-hover:opacity-100"
      />
    </article>
  )
}

/**
 * Picked from the card's own props, so the types cannot drift apart; `broken` is added by the card
 * from the repository's error.
 */
type DeployButtonsProps = Pick<RepoCardProps, 'canDeploy' | 'deploying' | 'hasOutput' | 'onShowOutput' | 'onDeploy'> & {
  readonly broken: boolean
}

/**
 * The wrapper stops the clicks of both buttons in one place. With neither of them it is empty and
 * takes no room in the layout. A repository with an error keeps its deploy button, but disabled,
 * while earlier output stays within reach.
 */
function DeployButtons({ canDeploy, deploying, hasOutput, onShowOutput, onDeploy, broken }: DeployButtonsProps) {
  return (
    <div className="flex flex-none gap-1 self-end empty:hidden" onClick={(event) => event.stopPropagation()}>
      {hasOutput && (
        <Button
          variant="ghost"
          size="icon-sm"
          title="Show deploy output"
          icon={<ScrollText />}
          onClick={onShowOutput}
        />
      )}
      {canDeploy && (
        <Button size="sm" icon={<Rocket />} busy={deploying} disabled={broken} onClick={onDeploy}>
          {deploying ? 'Deploying…' : 'Deploy'}
        </Button>
      )}
    </div>
  )
}
