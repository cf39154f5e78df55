import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { asRecord, extractJson, type JsonRecord, listOf, parseJson, stringOf } from '../../shared/json.ts'
import { TIERS, WORKSPACE_TARGET } from '../../shared/settings.ts'
import { cut } from '../../shared/texts.ts'
import type { Tier } from '../../shared/types.ts'
import type { AgentResult } from '../agents/contract.ts'
import { contentsOf } from '../base/files.ts'
import { isCheckout } from '../base/gitFolders.ts'
import { projectPath } from '../base/paths.ts'
import type { Decision } from '../git/openConflicts.ts'
import type {
  DispatchAssignment,
  DispatchPlan,
  FileAnchor,
  ImageRequest,
  OrchestratorPlan,
  ReviewVerdict,
  TaskRequest,
  TaskRequestResult,
  WorkPlan,
} from './types.ts'

// Nothing that an agent answers is used as it came: lists are bounded, paths normalised, choices fall back to a default.

/** What a reply consists of: the value that the agent program took out of it, and its text. */
export type AgentReply = Pick<AgentResult, 'structured' | 'finalText'>

/** The element in which an agent asks for new tasks. */
export const CREATE_TASKS_TAG = 'create_tasks'

/** The element in which an agent says what is to become of conflicts that have no markers. */
export const DECISIONS_TAG = 'resolved_conflicts'

/** The element in which a worker names results that git ignores, one a line. */
export const RESULT_FILES_TAG = 'result_files'

const MAX_IMAGES = 8
const MAX_TARGET_FILES = 20
const MAX_REFERENCE_FILES = 10
const MAX_CRITERIA = 12
const MAX_SENTENCE = 500
const MAX_COMMANDS = 4
const MAX_COMMAND = 300
const MAX_TASK_REQUESTS = 20
const MAX_SHORT_TEXT = 200
const MAX_RESULTS = 500
const MAX_TASK_DESCRIPTION = 20_000

const IMAGE_FILE_RE = /\.(?:png|jpe?g|webp)$/i
const LINE_BREAKING_RE = /[\p{Cc}\u2028\u2029]/u
// eslint-disable-next-line no-control-regex
const PATH_CONTROL_RE = /[\u0000-\u001f\u007f]/
/** Folders that a new repository may be made in. */
export const NEW_REPO_PATH = /^[A-Za-z0-9][\w.-]*(?:\/[A-Za-z0-9][\w.-]*)*$/
const DECISIONS_RE = new RegExp(`<${DECISIONS_TAG}>([\\s\\S]*?)</${DECISIONS_TAG}>`, 'g')
const RESULT_FILES_RE = new RegExp(`<${RESULT_FILES_TAG}>([\\s\\S]*?)</${RESULT_FILES_TAG}>`, 'g')
const TASK_BLOCK_RE = new RegExp(`<${CREATE_TASKS_TAG}>([\\s\\S]*?)</${CREATE_TASKS_TAG}>`, 'g')

// Paths and lists

/** A safe relative path, or null. A path written from the project folder becomes relative to its repository. */
export function normalizeRelPath(raw: string, repo?: string): string | null {
  const text = raw.trim().replaceAll('\\', '/')
  if (text === '' || /^(?:\/|[a-z]:)/i.test(text) || PATH_CONTROL_RE.test(text)) return null
  const segments = text.split('/').filter((segment) => segment !== '' && segment !== '.')
  if (segments.some((segment) => segment === '..' || segment.toLowerCase() === '.git')) return null
  const prefix = repo === undefined || repo === WORKSPACE_TARGET ? [] : repo.split('/').filter((part) => part !== '.')
  const fromProject = segments.length > prefix.length && prefix.every((part, index) => part === segments[index])
  return (fromProject ? segments.slice(prefix.length) : segments).join('/') || null
}

export function parseImageRequests(value: unknown): readonly ImageRequest[] {
  const images = new Map<string, ImageRequest>()
  for (const { path, prompt } of records(value)) {
    if (typeof path !== 'string' || typeof prompt !== 'string') continue
    const target = IMAGE_FILE_RE.test(path.trim()) ? normalizeRelPath(path) : null
    const text = prompt.trim()
    if (target && text !== '' && !images.has(target)) images.set(target, { path: target, prompt: text })
  }
  return [...images.values()].slice(0, MAX_IMAGES)
}

export function parseFileAnchors(value: unknown, repo?: string): readonly FileAnchor[] {
  const anchors = new Map<string, FileAnchor>()
  for (const { path, change } of records(value)) {
    if (typeof path !== 'string' || typeof change !== 'string') continue
    const target = normalizeRelPath(path, repo)
    if (target && !anchors.has(target)) anchors.set(target, { path: target, change: sentence(change) })
  }
  return [...anchors.values()].slice(0, MAX_TARGET_FILES)
}

/** Pattern files for the worker; what it is to change anyway is left out. */
export function parseReferenceFiles(
  value: unknown,
  repo?: string,
  targets: readonly FileAnchor[] = [],
): readonly string[] {
  const paths = new Set(texts(value).flatMap((path) => normalizeRelPath(path, repo) ?? []))
  for (const { path } of targets) paths.delete(path)
  return [...paths].slice(0, MAX_REFERENCE_FILES)
}

function parseAcceptanceCriteria(value: unknown): readonly string[] {
  return texts(value)
    .map(sentence)
    .filter((text) => text !== '')
    .slice(0, MAX_CRITERIA)
}

/** A command with a line break in it is dropped, not mended: it would be more than one command. */
export function parseVerificationCommands(value: unknown): readonly string[] {
  const commands = texts(value)
    .filter((command) => !LINE_BREAKING_RE.test(command))
    .map((command) => command.trim())
    .filter((command) => command !== '' && command.length <= MAX_COMMAND)
  return [...new Set(commands)].slice(0, MAX_COMMANDS)
}

// Orchestrator

/** Never fails: prose becomes a plan whose instructions are that prose. */
export function parsePlan(reply: AgentReply): OrchestratorPlan {
  const value = asRecord(reply.structured ?? extractJson(reply.finalText))
  const question = trimmed(value['question'])
  if (question !== '') return { ...workPlan({}), question }
  if (typeof value['instructions'] !== 'string') {
    return {
      ...workPlan({}),
      summary: 'Orchestrator returned no structured plan',
      instructions: reply.finalText,
      question: '',
    }
  }
  return { ...workPlan(value), question: '' }
}

/** The worker's plan from a saved assignment, whose texts may be empty. */
export function assignedPlan(assignment: DispatchAssignment): OrchestratorPlan {
  return { ...workPlan({ ...assignment }), question: '' }
}

/** What one assignment, or the whole plan of a single repository, says about the work. */
function workPlan(value: JsonRecord, repo?: string): WorkPlan {
  const targetFiles = parseFileAnchors(value['targetFiles'], repo)
  const workerIndex = Number(value['workerIndex'] ?? -1)
  return {
    tier: isTier(value['tier']) ? value['tier'] : 'standard',
    workerIndex: Number.isInteger(workerIndex) ? workerIndex : -1,
    review: value['review'] !== false,
    executor: value['executor'] === 'orchestrator' ? 'orchestrator' : 'worker',
    summary: stringOf(value['summary']),
    instructions: stringOf(value['instructions']),
    acceptanceCriteria: parseAcceptanceCriteria(value['acceptanceCriteria']),
    verificationCommands: parseVerificationCommands(value['verificationCommands']),
    targetFiles,
    referenceFiles: parseReferenceFiles(value['referenceFiles'], repo, targetFiles),
    images: parseImageRequests(value['images']),
  }
}

// Reviewer

export function parseReview(reply: AgentReply): ReviewVerdict {
  const value = asRecord(reply.structured ?? parseJson(reply.finalText))
  const { verdict, summary, comments } = value
  const known = verdict === 'approve' || verdict === 'changes'
  if (
    !known ||
    typeof summary !== 'string' ||
    !isTextList(comments) ||
    (verdict === 'changes' && !actionable(comments))
  ) {
    throw new Error(
      'Invalid review: expected verdict (approve|changes), string summary and string[] comments; changes requires actionable nonempty comments. Worker files and commits were kept. Retry review after correcting the reviewer output.',
    )
  }
  return { verdict, summary, comments }
}

function actionable(comments: readonly string[]): boolean {
  return comments.length > 0 && comments.every((comment) => comment.trim() !== '')
}

// Dispatcher

interface RepositorySettings {
  /** The project folder. Absent: nothing on disk is looked at, and there are no loose files to work on. */
  readonly projectPath?: string
  readonly hidden?: readonly string[]
}

/** Whether a dispatcher may have this folder made into a repository. */
function validNewRepo(
  path: string,
  visible: readonly string[],
  { projectPath: project, hidden = [] }: RepositorySettings = {},
): boolean {
  if (!NEW_REPO_PATH.test(path)) return false
  if ([...visible, ...hidden].some((repo) => contains(repo, path) || contains(path, repo))) return false
  return project === undefined || isFreeFolder(project, path)
}

function isFreeFolder(project: string, path: string): boolean {
  try {
    const target = projectPath(project, path)
    if (existsSync(target) && !existsSync(join(target, '.git')) && contentsOf(target).length > 0) return false
    for (let folder = dirname(target); folder !== resolve(project); folder = dirname(folder)) {
      if (isCheckout(folder)) return false
    }
    return true
  } catch {
    // Outside the project, unreadable, or no folder at all.
    return false
  }
}

/** Never fails: assignments that can't be used are left out, which may leave none. */
export function parseDispatch(
  reply: AgentReply,
  visible: readonly string[],
  settings: RepositorySettings = {},
): DispatchPlan {
  const value = asRecord(reply.structured ?? extractJson(reply.finalText))
  const assignments = new Map<string, DispatchAssignment>()
  for (const item of records(value['assignments'])) {
    const repo = trimmed(item['repo'])
      .replace(/^(?:\.\/)+/, '')
      .replace(/\/+$/, '')
    if (assignments.has(repo) || trimmed(item['instructions']) === '') continue
    const wantsNew = item['newRepo'] === true
    const loose = repo === WORKSPACE_TARGET && !wantsNew && hasLooseFiles(visible, settings)
    const exists = loose || visible.includes(repo)
    if (!exists && !(wantsNew && validNewRepo(repo, visible, settings))) continue
    assignments.set(repo, { repo, newRepo: !exists, title: stringOf(item['title']), ...workPlan(item, repo) })
  }
  return {
    summary: stringOf(value['summary']),
    assignments: [...assignments.values()],
    question: trimmed(value['question']),
  }
}

function hasLooseFiles(visible: readonly string[], { projectPath: project }: RepositorySettings): boolean {
  return project !== undefined && !isCheckout(project) && !visible.includes('.')
}

/** On whole path segments. */
function contains(folder: string, path: string): boolean {
  return path === folder || path.startsWith(`${folder}/`)
}

// Requests for new tasks

/** Takes the task blocks out of a reply and reads the last one. One bad task refuses the whole block. */
export function extractTaskRequests(reply: string): TaskRequestResult {
  const body = [...reply.matchAll(TASK_BLOCK_RE)].at(-1)?.[1]
  if (body === undefined) return { markdown: reply, tasks: null }
  const markdown = reply.replace(TASK_BLOCK_RE, '').trim()
  const refuse = (error: string): TaskRequestResult => ({ markdown, tasks: null, error })

  const value = parseJson(withoutFence(body))
  if (value === undefined) return refuse('the task list is not valid JSON')
  if (!Array.isArray(value) || value.length === 0) return refuse('the task list must be a non-empty array')
  if (value.length > MAX_TASK_REQUESTS) return refuse(`at most ${MAX_TASK_REQUESTS} tasks can be created at once`)
  const tasks = value.map((item) => taskRequest(asRecord(item)))
  if (!tasks.every((task) => task !== null)) return refuse('a task has an invalid title or description')
  return { markdown, tasks }
}

function taskRequest({ title, description, repo, tier, review }: JsonRecord): TaskRequest | null {
  if (!isShortText(title) || typeof description !== 'string' || description.length > MAX_TASK_DESCRIPTION) return null
  return {
    title: title.trim(),
    description: description.trim(),
    ...(isShortText(repo) ? { repo: repo.trim() } : {}),
    ...(isTier(tier) ? { tier } : {}),
    ...(typeof review === 'boolean' ? { review } : {}),
  }
}

function withoutFence(text: string): string {
  return text
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/```$/, '')
    .trim()
}

// Decisions on conflicts

/** By path. Whatever is no decision leaves its conflict open. */
export function extractDecisions(reply: string): ReadonlyMap<string, Decision> {
  const body = [...reply.matchAll(DECISIONS_RE)].at(-1)?.[1] ?? ''
  const decisions = Object.entries(asRecord(parseJson(withoutFence(body))))
  return new Map(decisions.flatMap(([path, side]) => (isDecision(side) ? [[path.normalize('NFC'), side]] : [])))
}

// Results

/** Agents like to make a list of several, and to quote names. */
export function extractResults(reply: string): readonly string[] {
  const lines = [...reply.matchAll(RESULT_FILES_RE)].flatMap(([, body = '']) => body.split('\n'))
  const names = lines.map((line) =>
    line
      .trim()
      .replace(/^[-*] +/, '')
      .replace(/^(["'`])(.+)\1$/, '$2'),
  )
  return [...new Set(names.filter((name) => name !== ''))].slice(0, MAX_RESULTS)
}

// Values of unknown shape

function isDecision(value: unknown): value is Decision {
  return value === 'task' || value === 'main' || value === 'edited'
}

function isTier(value: unknown): value is Tier {
  return TIERS.some(({ id }) => id === value)
}

function isShortText(value: unknown): value is string {
  const length = trimmed(value).length
  return length > 0 && length <= MAX_SHORT_TEXT
}

function isTextList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.every((item) => typeof item === 'string')
}

function records(value: unknown): readonly JsonRecord[] {
  return listOf(value).map(asRecord)
}

function texts(value: unknown): readonly string[] {
  return listOf(value).filter((item) => typeof item === 'string')
}

function trimmed(value: unknown): string {
  return stringOf(value).trim()
}

function sentence(text: string): string {
  return cut(text.trim(), MAX_SENTENCE)
}
