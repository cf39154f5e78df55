import {
  DEFAULT_SETTINGS,
  docsDir,
  normalizeDocsDir,
  type ProjectSettingsData,
} from '../../../../../shared/settings.ts'
import { present } from '../../../../../shared/json.ts'
import type { Project, RoleDefaults } from '../../../../../shared/types.ts'

/** Whether two values say the same. A field without a value counts as absent, and so does an empty record. */
export function sameContent(a: unknown, b: unknown): boolean {
  if (a === b) return true
  const [left, right] = [a ?? {}, b ?? {}]
  if (typeof left !== 'object' || typeof right !== 'object') return false
  const [mine, others] = [new Map(Object.entries(left)), new Map(Object.entries(right))]
  return [...new Set([...mine.keys(), ...others.keys()])].every((key) => sameContent(mine.get(key), others.get(key)))
}

/**
 * The stored project with what the user has changed between `before` and `edited` laid over it. The core changes
 * settings too, so that two edits of different fields must both last.
 */
export function withEdits(stored: Project, before: Project, edited: Project): Project {
  const [settings, old, now] = [stored.settings, before.settings, edited.settings]
  const textsOf = (key: 'deployCommands' | 'verifyCommands' | 'repoDescriptions') =>
    overlay(settings[key] ?? {}, old[key] ?? {}, now[key] ?? {})
  return {
    ...stored,
    name: edited.name === before.name ? stored.name : edited.name,
    settings: {
      ...overlay(settings, old, now),
      agents: overlay(settings.agents, old.agents, now.agents),
      deployCommands: textsOf('deployCommands'),
      verifyCommands: textsOf('verifyCommands'),
      repoDescriptions: textsOf('repoDescriptions'),
    },
  }
}

/** Each field is taken whole: a provider never meets the model of another. */
function overlay<T extends object>(stored: T, before: T, edited: T): T {
  const [base, old, now] = [stored, before, edited].map((fields) => new Map<string, unknown>(Object.entries(fields)))
  const keys = new Set([...Object.keys(stored), ...Object.keys(before), ...Object.keys(edited)])
  const merged = [...keys].map((key) => [key, (sameContent(old?.get(key), now?.get(key)) ? base : now)?.get(key)])
  return present(Object.fromEntries(merged) as T) as T
}

/** Whether plans can't be kept in the folder as it is typed. */
export function isBadDocsDir({ docsDir: typed = '' }: ProjectSettingsData): boolean {
  return typed.trim() !== '' && normalizeDocsDir(typed) === null
}

/** The settings as they are stored: without what says nothing. Deploy commands stay as typed. */
export function cleanSettings(settings: ProjectSettingsData): ProjectSettingsData {
  const { docsDir: typed, deployCommands, verifyCommands, repoDescriptions, ...others } = settings
  return {
    ...others,
    ...present({
      docsDir: typed?.trim() ? docsDir(settings) : undefined,
      deployCommands: filledTexts(deployCommands),
      verifyCommands: filledTexts(verifyCommands, (text) => text.trim()),
      repoDescriptions: filledTexts(repoDescriptions, (text) => text.trim()),
    }),
  }
}

function filledTexts(
  texts: Readonly<Record<string, string>> = {},
  clean: (text: string) => string = (text) => text,
): Readonly<Record<string, string>> | undefined {
  const filled = Object.entries(texts).filter(([, text]) => text.trim() !== '')
  return filled.length === 0 ? undefined : Object.fromEntries(filled.map(([path, text]) => [path, clean(text)]))
}

/** All settings as in a new project, but for those picked out here: the documents folder and the checks go back too. */
export function withDefaultAgents(settings: ProjectSettingsData, roleDefaults: RoleDefaults): ProjectSettingsData {
  const { codexApps, chatMode, agentWatch, repos, hiddenRepos, repoScanDepth, deployCommands, repoDescriptions } =
    settings
  return {
    ...DEFAULT_SETTINGS,
    agents: { ...DEFAULT_SETTINGS.agents, ...roleDefaults },
    ...present({
      codexApps,
      chatMode,
      agentWatch,
      repos,
      hiddenRepos,
      repoScanDepth,
      deployCommands,
      repoDescriptions,
    }),
  }
}
