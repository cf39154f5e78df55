/*
 * Shows a phone the settings of a project and applies the changes it sends. A patch is checked
 * field by field by settingsPatch, merged into the stored settings by updateRemoteSettings,
 * checked again as a whole and then stored. The answer is read afresh through
 * remoteProjectSettings, so the phone sees what was stored. In a patch, a missing field means no
 * change, while null puts docsDir or chatAgent back to the default.
 */
import { getDeployCommand, getRepoDescription } from '../../../shared/repoSettings.ts'
import { normalizeDocsDir } from '../../../shared/settings.ts'
import { validateProjectSettings } from '../../../shared/settingsSchema.ts'
import type { AgentConfig, ModelOption, ProjectSettingsData } from '../../../shared/types.ts'
import { ServiceError } from '../../base/errors.ts'
import { getProject } from '../../db/projects.ts'
import { projects } from '../../services/projects.ts'
import { system } from '../../services/system.ts'
import { asInvalid, invalid } from '../errors.ts'
import {
  agentConfig,
  boolean,
  enumeration,
  integer,
  nullable,
  object,
  optional,
  record,
  string,
  type Validator,
} from '../validation.ts'
import { path } from './operation.ts'

/** What a phone sees of a project's settings: no command, no tool server. */
interface RemoteProjectSettings {
  readonly projectId: string
  readonly name: string
  readonly path: string
  /** Null: the default folder. */
  readonly docsDir: string | null
  /** Null: the orchestrator answers the chat. */
  readonly chatAgent: AgentConfig | null
  readonly agents: Readonly<Record<'orchestrator' | 'reviewer' | 'imageGenerator', AgentConfig>>
  readonly maxReviewRounds: number
  readonly applyStrategy: ProjectSettingsData['applyStrategy']
  readonly autoStart: boolean
  readonly projectTools: boolean
  readonly repos: readonly {
    readonly path: string
    readonly hidden: boolean
    readonly description: string
    readonly hasDeploy: boolean
  }[]
  readonly models: readonly ModelOption[]
}

/**
 * Adds the upper bound to what integer accepts: 10 passes, 11 is refused.
 */
const reviewRounds: Validator<number> = (value) => {
  const rounds = integer(value)
  return rounds <= 10 ? rounds : invalid('Review rounds must be 0 to 10.')
}

/**
 * The limit of 200 applies before trimming. ' New ' becomes 'New', and a name of blanks becomes
 * '', which is falsy and so refused.
 */
const projectName: Validator<string> = (value) => string(200)(value).trim() || invalid('Name must not be empty.')

/**
 * Fields that aren't listed are refused, so a phone can't send deployCommands, for example.
 */
export const settingsPatch = object({
  name: optional(projectName),
  docsDir: optional(nullable(string(512))),
  chatAgent: optional(nullable(agentConfig)),
  agents: optional(
    object({
      orchestrator: optional(agentConfig),
      reviewer: optional(agentConfig),
      imageGenerator: optional(agentConfig),
    }),
  ),
  maxReviewRounds: optional(reviewRounds),
  applyStrategy: optional(enumeration(['squash', 'merge'])),
  autoStart: optional(boolean),
  projectTools: optional(boolean),
  repoDescriptions: optional(record(string(2000), path, 500)),
})

type SettingsPatch = ReturnType<typeof settingsPatch>

export function remoteProjectSettings(projectId: string): RemoteProjectSettings {
  const { name, path, settings } = getProject(projectId)
  const { orchestrator, reviewer, imageGenerator } = settings.agents
  // Picked field by field: spreading the settings here would send the deploy commands along. Of
  // those the phone learns only hasDeploy, which is false for a blank command.
  return {
    projectId,
    name,
    path,
    docsDir: settings.docsDir ?? null,
    chatAgent: settings.chatAgent ?? null,
    agents: { orchestrator, reviewer, imageGenerator },
    maxReviewRounds: settings.maxReviewRounds,
    applyStrategy: settings.applyStrategy,
    autoStart: settings.autoStart,
    projectTools: settings.projectTools ?? true,
    repos: knownRepos(settings).map((repo) => ({
      path: repo,
      hidden: settings.hiddenRepos?.includes(repo) ?? false,
      description: getRepoDescription(settings.repoDescriptions, repo),
      hasDeploy: getDeployCommand(settings.deployCommands, repo).trim() !== '',
    })),
    models: system.models(),
  }
}

/** The registered repositories, and those that are hidden and may be gone. */
export function knownRepos({ repos = [], hiddenRepos = [] }: ProjectSettingsData): readonly string[] {
  // The set drops repositories that are in both lists, and the new array keeps sort from
  // reordering the stored ones. '.' comes first, the rest by name: web, api and . with api hidden
  // give ., api, web.
  return [...new Set([...repos, ...hiddenRepos])].sort(
    (a, b) => Number(b === '.') - Number(a === '.') || a.localeCompare(b),
  )
}

export function updateRemoteSettings(projectId: string, patch: SettingsPatch): RemoteProjectSettings {
  // What stays in plain replaces the stored value as it is; the named fields each need a merge or
  // a check of their own.
  const { name, docsDir, chatAgent, agents, repoDescriptions, ...plain } = patch
  // Both are taken out of stored because null has to remove the key. Left in, the old value would
  // come back through the spread below.
  const { docsDir: storedDocs, chatAgent: storedChat, ...stored } = getProject(projectId).settings
  const docs = docsDir === undefined ? storedDocs : documentsFolder(docsDir)
  const chat = chatAgent === undefined ? storedChat : chatAgent
  // Later spreads win, so the patch goes after the stored values. Agents are merged by role: a
  // patch with only a reviewer keeps the stored orchestrator.
  const settings: ProjectSettingsData = {
    ...stored,
    ...plain,
    agents: { ...stored.agents, ...agents },
    ...(docs ? { docsDir: docs } : {}),
    ...(chat ? { chatAgent: chat } : {}),
    ...(repoDescriptions ? { repoDescriptions: described(stored, repoDescriptions) } : {}),
  }
  // Checks the merged result before anything is written, so a refused patch leaves the project as
  // it was.
  asInvalid(() => validateProjectSettings(settings))
  projects.update(projectId, { settings, ...(name === undefined ? {} : { name }) })
  return remoteProjectSettings(projectId)
}

/** Null: the default folder. */
function documentsFolder(folder: string | null): string | null {
  // A blank folder counts as null, and so as the default.
  if (folder === null || folder.trim() === '') return null
  return normalizeDocsDir(folder) ?? invalid('Use a relative folder without .. or .git paths.')
}

/**
 * Merges changed descriptions into the stored ones. One unknown repository refuses the whole
 * patch. With web and api stored, a blank text for api and ' All of it ' for . leave web as it
 * was, drop api and add . as 'All of it'.
 */
function described(
  settings: ProjectSettingsData,
  changes: Readonly<Record<string, string>>,
): Readonly<Record<string, string>> {
  const known = knownRepos(settings)
  if (Object.keys(changes).some((repo) => !known.includes(repo))) {
    throw new ServiceError('not_found', 'Repository not found.')
  }
  // Object.hasOwn looks at the patch's own keys only; the in operator would also find inherited
  // names such as constructor.
  const others = Object.entries(settings.repoDescriptions ?? {}).filter(([repo]) => !Object.hasOwn(changes, repo))
  const written = Object.entries(changes).map(([repo, text]) => [repo, text.trim()] as const)
  return Object.fromEntries([...others, ...written.filter(([, text]) => text !== '')])
}
