/*
 * Gives tasks their titles: a provisional one cut from the description at once, then a better one
 * from an agent in the background. ensureTitle writes the provisional title, starts the generation
 * and waits for it or for a stop. The generation walks a chain of agents, takes the title out of
 * the reply and stores it only if the task's title is still blank or provisional. The map of
 * pending generations ties these together: it prevents a second run for a task and gives others a
 * promise to wait on.
 */
import { fallbackChain } from '../../../shared/fallback.ts'
import { asRecord, extractJson } from '../../../shared/json.ts'
import type { AgentConfig, Project, Task } from '../../../shared/types.ts'
import { getAdapter } from '../../launch/adapters.ts'
import type { AgentResult } from '../../agents/contract.ts'
import { createExhaustionTracker } from '../../agents/fallback.ts'
import { resolveWorkers } from '../../db/workers.ts'
import { getProject } from '../../db/projects.ts'
import { findTask, getTask, updateTask } from '../../db/tasks.ts'
import { cut } from '../../../shared/texts.ts'
import { canUseOpenRouterModel, openRouterFallbacks } from '../../openrouter/settings.ts'
import { walkFallbacks } from '../../launch/fallbackWalk.ts'
import { installedAgents } from '../../launch/installed.ts'
import { resolveLaunchPolicy } from '../../launch/launchPolicy.ts'
import type { AgentReply } from '../replies.ts'
import { TITLE_SCHEMA } from '../replySchemas.ts'
import { pickWorker } from '../routing.ts'
import type { PipelineControl } from '../types.ts'

/**
 * Counts the text without the ellipsis, so a shortened title can reach 61 characters.
 */
const MAX_FALLBACK = 60
const MAX_TITLE = 80
const ATTEMPT_LIMIT_MS = 60_000

/**
 * Goes unescaped into two regular expression character classes, so adding a character that is
 * special there, such as ] or a hyphen, needs an escape.
 */
const QUOTES = '"\'`“”„‘’‚«»'

/** The titles being generated, by task. */
const pending = new Map<string, Promise<void>>()

export function isBlankTitle(title: string | null | undefined): boolean {
  return (title ?? '').trim() === ''
}

/** A provisional title: the first line of the description that says something. */
export function fallbackTitle(description: string): string {
  // Leading Markdown marks go first, so a line of nothing but marks counts as empty and the search
  // moves on: "- * > Fix   the\tlogin" becomes "Fix the login".
  const line = description
    .split('\n')
    .map((text) => oneLine(text.replace(/^[#\-*>\s]+/, '')))
    .find((text) => text !== '')
  if (line === undefined) return 'Untitled task'
  if (line.length <= MAX_FALLBACK) return line
  const start = cut(line, MAX_FALLBACK)
  const lastSpace = start.lastIndexOf(' ')
  // Ends at a whole word unless that would leave too little: in "Short xxxx…" the last space is at
  // index 5, so the cut goes through the long word instead.
  const words = lastSpace > 20 ? start.slice(0, lastSpace) : start
  return `${words.replace(/[\s.,;:]+$/, '')}…`
}

// Generation

/** Has an agent find a title, in the background. One agent at a time works on a task's title. */
export function generateTitle(taskId: string): void {
  if (pending.has(taskId)) return
  // The catch keeps this promise from ever rejecting, so waiting on it cannot throw. The finally
  // callback runs in a later microtask, after the entry has been set below, so no finished
  // generation stays in the map.
  const generation = writeTitle(taskId)
    .catch((error: unknown) => console.warn('[kivo] title generation failed:', error))
    .finally(() => pending.delete(taskId))
  pending.set(taskId, generation)
}

export function isTitlePending(taskId: string): boolean {
  return pending.has(taskId)
}

/** Waits for the title being generated, if there is one. */
export async function awaitTitle(taskId: string): Promise<void> {
  // With no entry this awaits undefined and returns right away.
  await pending.get(taskId)
}

/** Gives a task that is about to start its title. Never fails; a stop of the pipeline ends the wait. */
export async function ensureTitle(taskId: string, control: PipelineControl): Promise<void> {
  try {
    if (!isTitlePending(taskId)) {
      const { title, description } = getTask(taskId)
      if (!isBlankTitle(title)) return
      // Written before the agent is asked, so the task has a title even if the generation fails.
      // An empty description gives "Untitled task" and asks no agent.
      updateTask(taskId, { title: fallbackTitle(description) })
      if (description.trim() !== '') generateTitle(taskId)
    }
    // Cancelling only resolves this promise. The agent is not stopped and may still replace the
    // provisional title later.
    const stopped = new Promise<void>((resolve) => (control.current = { cancel: resolve }))
    await Promise.race([awaitTitle(taskId), stopped])
  } catch (error) {
    console.warn('[kivo] ensuring title failed:', error)
  } finally {
    // Runs on the early return as well, so no later stop calls the cancel function of a wait that
    // is over.
    control.current = null
  }
}

async function writeTitle(taskId: string): Promise<void> {
  const task = getTask(taskId)
  const result = await askForTitle(task, getProject(task.projectId))
  if (result.isError || result.cancelled) return
  const title = extractTitle(result)
  // Read anew, since the agent may have taken long; a task that is no longer found is left alone.
  // The provisional title is recognised by computing it again from the description as it was at
  // the start, so fallbackTitle must give the same result for the same text.
  const current = findTask(taskId)?.title
  // Whatever the user has typed in the meantime stays.
  const replaceable = current !== undefined && (isBlankTitle(current) || current === fallbackTitle(task.description))
  if (title !== '' && replaceable) updateTask(taskId, { title })
}

/** Walks from the cheapest worker along its fallbacks until one answers. */
async function askForTitle(task: Task, project: Project): Promise<AgentResult> {
  const { agents } = project.settings
  const workers = resolveWorkers(agents.workers)
  const preferred = workers.length > 0 ? pickWorker(workers, 'trivial').worker : agents.orchestrator
  const requirements = { structuredOutput: true }
  // At most one OpenRouter model is offered to the chain.
  const everybody = fallbackChain(preferred, 'worker', () => openRouterFallbacks('trivial', requirements).slice(0, 1), {
    workers,
    canUseOpenRouter: (model) => canUseOpenRouterModel(model, requirements),
  })
  const { attempt } = await walkFallbacks({
    chain: installedAgents(everybody, requirements),
    exhausted: createExhaustionTracker(),
    attempt: async (agent) => ({ res: await askAgent(agent, task, project) }),
    brief: true,
  })
  return attempt.res
}

async function askAgent({ provider, model }: AgentConfig, task: Task, project: Project): Promise<AgentResult> {
  // Takes the capabilities out, so that the spread below does not hand them to the adapter.
  const { capabilities: _capabilities, ...policy } = resolveLaunchPolicy(provider, 'title')
  const process = getAdapter(provider).run(
    { ...policy, cwd: project.path, model, prompt: titlePrompt(task.description), jsonSchema: TITLE_SCHEMA },
    () => undefined,
  )
  // The limit holds for each attempt, not for the whole walk. The timer calls cancel detached from
  // its object, so an adapter's cancel must not rely on "this".
  const timer = setTimeout(process.cancel, ATTEMPT_LIMIT_MS)
  try {
    // The await matters: without it the finally block would clear the timer while the agent is
    // still working.
    return await process.result
  } finally {
    clearTimeout(timer)
  }
}

function titlePrompt(description: string): string {
  return [
    'Write a concise title for the task described below.',
    '- Imperative form, at most 8 words or 60 characters.',
    '- No trailing period and no quotes.',
    '- The same language as the description.',
    '- Use no tools; answer only with JSON of the form {"title": "..."}.',
    '',
    '<description>',
    description,
    '</description>',
  ].join('\n')
}

/** The title in a reply: its structured value, else a JSON object in the text, else the first line. */
export function extractTitle({ structured, finalText }: AgentReply): string {
  // The expression takes the text from the first opening brace to the next closing one, so a title
  // that itself contains a closing brace is cut off there.
  const candidates = [asRecord(structured), asRecord(extractJson(/\{[^}]*\}/.exec(finalText)?.[0] ?? ''))]
  const title = candidates.map((value) => value['title']).find((text) => typeof text === 'string' && text.trim() !== '')
  // JSON that holds no title is none either.
  const firstLine = finalText.split('\n').find((line) => /^\s*(?!\{|```)\S/.test(line))
  // Lines that begin with a brace or a code fence are no titles, so a reply of just {"title": ""}
  // gives an empty string, which writeTitle does not store.
  return sanitizeTitle(typeof title === 'string' ? title : (firstLine ?? ''))
}

function sanitizeTitle(title: string): string {
  // Whitespace is joined first, then both ends are stripped. The closing class also holds the
  // period, so “Add  dark mode”. loses its quote and period in one pass and becomes Add dark mode.
  const bare = oneLine(title)
    .replace(new RegExp(`^[${QUOTES}\\s]+`), '')
    .replace(new RegExp(`[${QUOTES}.\\s]+$`), '')
  return cut(bare, MAX_TITLE)
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}
