/*
 * Offers the settings that steer agents: how they get to know the project, which model fills each
 * role, and a few switches. Values are read from the shared draft and handed back to it through
 * change, so they wait there for the sheet's save. Models and role defaults come from the store
 * instead, as they are global, and two buttons open the global settings where those are kept. The
 * roles and switches are tables from which the rows are drawn.
 */
import { Bot, Image, Route, ScanSearch } from 'lucide-react'
import type { ReactNode } from 'react'
import type { AgentConfig } from '../../../../../shared/types.ts'
import { Button } from '../../../kit/Button.tsx'
import { Checkbox } from '../../../kit/Checkbox.tsx'
import { ModelPicker } from '../../../components/ModelPicker.tsx'
import { useStore } from '../../../store/useStore.ts'
import { Section } from './Section.tsx'
import type { ProjectDraft } from './useProjectDraft.ts'

/**
 * Each role is also the key under which its model lies in the agents of the settings, and requires
 * goes to the picker as what the model has to be capable of. The const assertion keeps the keys as
 * literal types, without which agents[role] would not type-check.
 */
const ROLES = [
  {
    role: 'orchestrator',
    icon: <Route />,
    title: 'Orchestrator',
    hint: 'Plans tasks and picks a worker',
    requires: { structuredOutput: true },
  },
  {
    role: 'reviewer',
    icon: <ScanSearch />,
    title: 'Reviewer',
    hint: 'Reviews every worker round',
    requires: { structuredOutput: true },
  },
  {
    role: 'imageGenerator',
    icon: <Image />,
    title: 'Image generator',
    hint: 'Generates images the orchestrator requests',
    requires: { imageGeneration: true },
  },
] as const

/**
 * Each field names an optional boolean of the settings. An unset one counts as on, so a new entry
 * here shows as checked in projects that have never stored it.
 */
const SWITCHES = [
  {
    field: 'crossFamilyReview',
    title: 'Prefer a different model family for review',
    hint: 'When the worker and reviewer share a provider, review uses a hard/standard worker from another provider (Claude/Codex/Gemini/Cursor).',
  },
  {
    field: 'tierEscalation',
    title: 'Escalate worker tier after failed fix rounds',
    hint: 'If the reviewer still requests changes after a fix round, the next fix goes to a worker one tier up with a handoff packet.',
  },
  {
    field: 'verifyGates',
    title: 'Run verification checks before AI review',
    hint: 'kIVO runs checks in the worktree and asks the worker to fix failures before review.',
  },
] as const

/**
 * Both boxes compare with false rather than test for truth: unset and true are on, and only a
 * stored false is off. The hint of the first describes the state chosen in the draft, before it is
 * saved.
 */
export function KnowledgeSections({ draft: { settings, change } }: { readonly draft: ProjectDraft }) {
  return (
    <>
      <Section title="Project context" description="How agents learn about this project.">
        <Checkbox
          checked={settings.projectTools !== false}
          onChange={(projectTools) => change({ projectTools })}
          hint={
            settings.projectTools === false
              ? 'AGENTS.md / CLAUDE.md and repository descriptions are included in every agent prompt.'
              : 'Agents get short prompts and read AGENTS.md / CLAUDE.md, repository descriptions, docs and task history with tools when they need them.'
          }
        >
          Built-in project tools (load project info on demand)
        </Checkbox>
      </Section>
      <Section
        title="Codex integrations"
        description="Bundled apps for subscription Codex. Configured MCP servers remain available."
      >
        <Checkbox checked={settings.codexApps !== false} onChange={(codexApps) => change({ codexApps })}>
          Enable bundled Codex apps
        </Checkbox>
      </Section>
    </>
  )
}

/**
 * The agents are one nested object, so a change to one role has to spread the others into it;
 * handing over the new role alone would lose them.
 */
export function AgentsSection({ draft: { settings, change } }: { readonly draft: ProjectDraft }) {
  const models = useStore((state) => state.models)
  // Spread over the project's agents by the defaults button, which replaces the roles the defaults
  // contain and leaves the rest. They are cloned first, so that the draft does not share nested
  // objects with the store.
  const roleDefaults = useStore((state) => state.roleDefaults)
  // Opens the global settings by setting the flag and the tab in one update, so they appear on the
  // right tab at once.
  const set = useStore((state) => state.set)
  const { agents } = settings
  // Turns the defaults button off when it would have nothing to do for these two roles. A
  // different orchestrator model is enough to turn it on; the image generator is not looked at.
  const followsDefaults =
    isSameModel(agents.orchestrator, roleDefaults.orchestrator) && isSameModel(agents.reviewer, roleDefaults.reviewer)
  return (
    <Section
      title="Agents"
      description="Who does what. Subscriptions are used through the Claude Code, Codex, Antigravity (`agy`) and Cursor Agent (`cursor-agent`) CLIs; OpenRouter models use your API key directly via the OpenRouter API and the shared weekly limit."
    >
      <div className="flex flex-wrap gap-2">
        <Button size="sm" onClick={() => set({ globalSettingsOpen: true, globalSettingsTab: 'subscriptions' })}>
          Manage subscriptions
        </Button>
        <Button
          size="sm"
          icon={<Bot />}
          onClick={() => set({ globalSettingsOpen: true, globalSettingsTab: 'workers' })}
        >
          Models & tiers
        </Button>
        <Button
          size="sm"
          disabled={followsDefaults}
          onClick={() => change({ agents: { ...agents, ...structuredClone(roleDefaults) } })}
        >
          Use global defaults
        </Button>
      </div>
      {ROLES.map(({ role, requires, ...row }) => (
        <RoleRow key={role} {...row}>
          <ModelPicker
            label={row.title}
            models={models}
            value={agents[role]}
            requires={requires}
            onChange={(agent) => change({ agents: { ...agents, [role]: agent } })}
          />
        </RoleRow>
      ))}
      {SWITCHES.map(({ field, title, hint }) => (
        <Checkbox
          key={field}
          className="mt-2.5 grid"
          checked={settings[field] !== false}
          onChange={(on) => change({ [field]: on })}
          hint={hint}
        >
          {title}
        </Checkbox>
      ))}
      <p className="mt-3.5 text-sm text-faint">
        Default roles, workers and per-tier fallback priorities are configured globally in Settings → Models & tiers.
      </p>
    </Section>
  )
}

/**
 * Provider and model both have to match, as the same model name under another provider is a
 * different choice. Other fields of a config do not count.
 */
function isSameModel(a: AgentConfig, b: AgentConfig): boolean {
  return a.provider === b.provider && a.model === b.model
}

interface RoleRowProps {
  readonly icon: ReactNode
  readonly title: string
  readonly hint: string
  readonly children: ReactNode
}

/**
 * The fixed widths of the first two columns line the pickers up below each other across the
 * separate rows; the picker, passed as children, takes the rest.
 */
function RoleRow({ icon, title, hint, children }: RoleRowProps) {
  return (
    <div className="mt-2 grid grid-cols-[14px_236px_minmax(0,1fr)] items-center gap-x-3 rounded-md bg-black/14 py-[7px] pr-2 pl-3 inset-ring inset-ring-line">
      <span className="text-muted">{icon}</span>
      <div>
        {title}
        <small className="block text-cap/[15px] text-faint">{hint}</small>
      </div>
      {children}
    </div>
  )
}
