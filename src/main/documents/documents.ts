import { randomBytes } from 'node:crypto'
import { type Dirent, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { basename, dirname, join, relative, sep } from 'node:path'
import { docsDir } from '../../shared/settings.ts'
import type { DocumentEntry, Project, Task } from '../../shared/types.ts'
import { ServiceError } from '../base/errors.ts'
import { assertProjectFolder, OutsideProjectError, projectPath } from '../base/paths.ts'

const MAX_DOCUMENT_BYTES = 2_097_152
const MAX_FOLDER_LEVELS = 3
const MAX_SLUG = 60
const READ_AT_ONCE = 50

type PlanTask = Pick<Task, 'id' | 'mode' | 'documentPath'>

// Paths

function documentsFolder(project: Project): string {
  return projectPath(project.path, docsDir(project.settings))
}

function linkedDocumentFile(project: Project, path: string): string {
  const markdown = typeof path === 'string' && /\.md$/i.test(path)
  if (!markdown || path.includes('\\') || path.startsWith('/') || /^[a-z]:/i.test(path)) {
    throw new OutsideProjectError('Document must be a Markdown file inside the project folder.')
  }
  return projectPath(project.path, path)
}

/** The file of a document. Outside the documents folder only the plans of the given tasks are documents. */
export function documentFile(project: Project, path: string, linkedTasks: readonly PlanTask[] = []): string {
  const file = linkedDocumentFile(project, path)
  const documentPath = projectRelative(project, file)
  if (linkedTasks.some((task) => task.mode === 'plan' && task.documentPath === documentPath)) return file
  const folder = documentsFolder(project)
  return projectPath(folder, relative(folder, file))
}

/** As tasks name their documents. */
export function projectRelative(project: Project, file: string): string {
  return relative(project.path, file).split(sep).join('/')
}

// Reading

export async function readDocument(
  project: Project,
  path: string,
  linkedTasks: readonly PlanTask[] = [],
): Promise<string> {
  const file = documentFile(project, path, linkedTasks)
  const found = await stat(file)
  if (!found.isFile()) throw new Error('Document is not a file.')
  if (found.size > MAX_DOCUMENT_BYTES) throw new ServiceError('invalid_request', 'Document is larger than 2 MB.')
  return readFile(file, 'utf8')
}

export async function removeDocument(
  project: Project,
  path: string,
  linkedTasks: readonly PlanTask[] = [],
): Promise<void> {
  const file = documentFile(project, path, linkedTasks)
  if (!(await stat(file)).isFile()) throw new Error('Document is not a file.')
  await rm(file)
}

/** The documents of the project, and the plans of its tasks wherever they lie. The latest first. */
export async function listDocuments(project: Project, tasks: readonly PlanTask[]): Promise<readonly DocumentEntry[]> {
  const plans = new Map(
    tasks.flatMap(({ id, mode, documentPath }) =>
      mode === 'plan' && documentPath ? [[documentPath, id] as const] : [],
    ),
  )
  assertProjectFolder(project.path)
  const folder = documentsFolder(project)
  const found = existsSync(folder) ? await markdownFiles(folder, 0) : []
  const paths = [...new Set([...found.map((file) => projectRelative(project, file)), ...plans.keys()])]
  const entries: (DocumentEntry | undefined)[] = []
  // Thousands at once would hold up the core, and not all of them could be opened.
  while (entries.length < paths.length) {
    const next = paths.slice(entries.length, entries.length + READ_AT_ONCE)
    const described = next.map((path) => describeDocument(project, path, tasks, plans.get(path)))
    entries.push(...(await Promise.all(described)))
  }
  return entries
    .filter((entry) => entry !== undefined)
    .toSorted((a, b) => b.modifiedAt - a.modifiedAt || a.path.localeCompare(b.path))
}

async function markdownFiles(folder: string, level: number): Promise<readonly string[]> {
  const entries: readonly Dirent[] = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const files = entries.map(async (entry): Promise<readonly string[]> => {
    const path = join(folder, entry.name)
    if (entry.name.startsWith('.') || entry.name === 'node_modules') return []
    if (entry.isDirectory()) return level < MAX_FOLDER_LEVELS ? markdownFiles(path, level + 1) : []
    return entry.isFile() && /\.md$/i.test(entry.name) ? [path] : []
  })
  return (await Promise.all(files)).flat()
}

/** Nothing for a file that has gone in the meantime, or whose name no document can have. */
async function describeDocument(
  project: Project,
  path: string,
  tasks: readonly PlanTask[],
  taskId: string | undefined,
): Promise<DocumentEntry | undefined> {
  try {
    const file = documentFile(project, path, tasks)
    const found = await stat(file)
    if (!found.isFile()) return undefined
    const content = found.size <= MAX_DOCUMENT_BYTES ? await readFile(file, 'utf8') : ''
    const name = basename(file)
    return {
      path: projectRelative(project, file),
      name,
      title: titleOf(content) ?? name.replace(/\.md$/i, ''),
      size: found.size,
      modifiedAt: Math.trunc(found.mtimeMs),
      taskId: taskId ?? null,
    }
  } catch {
    return undefined
  }
}

function titleOf(markdown: string): string | undefined {
  const heading = /^#[ \t]+(.*)$/m.exec(markdown)?.[1]
  return heading?.replace(/[ \t]+#+\s*$/, '').trim() || undefined
}

// Plans

export function planSlug(title: string): string {
  const slug = title
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, MAX_SLUG)
    .replace(/^-+|-+$/g, '')
  return slug || 'plan'
}

/** The document in a planner's reply. Some planners put all of it into one code fence. */
export function planMarkdown(text: string): string {
  const reply = text.trim()
  const fenced = /^```(?:markdown|md)?[ \t]*\r?\n([\s\S]*?)\r?\n?```$/i.exec(reply)?.[1]
  const document = (fenced ?? reply).trim()
  if (document === '') throw new Error('The planner returned an empty Markdown document. Please try again.')
  return document
}

interface SavePlanOptions {
  readonly now?: number
  /** The earlier plan as its writer has read it, or "" for none: what the user has written there since is kept. */
  readonly revised?: string
  /** Refuses a file by throwing, before anything is written. */
  readonly check?: (file: string) => void
}

/**
 * Writes a task's plan over its earlier one, or into a new file of the documents folder, and gives its path.
 * Each step checks the path again: a folder may have been swapped for a link since the last one.
 */
export function savePlan(
  project: Project,
  task: Pick<Task, 'id' | 'mode' | 'title' | 'documentPath'>,
  markdown: string,
  { now = Date.now(), revised, check }: SavePlanOptions = {},
): string {
  const content = `${planMarkdown(markdown)}\n`
  const path = existingPlan(project, task, revised) ?? newPlanPath(project, task.title, now)
  check?.(linkedDocumentFile(project, path))
  mkdirSync(dirname(linkedDocumentFile(project, path)), { recursive: true })
  const file = documentFile(project, path, [task])
  const temporary = `${file}.${randomBytes(8).toString('hex')}.tmp`
  try {
    writeFileSync(temporary, content, { flag: 'wx' })
    documentFile(project, path, [task])
    renameSync(temporary, file)
  } finally {
    rmSync(temporary, { force: true })
  }
  return projectRelative(project, file)
}

/** The task's earlier plan, unless somebody has changed it since it was read. */
function existingPlan(project: Project, task: PlanTask, revised: string | undefined): string | undefined {
  const { documentPath } = task
  if (!documentPath) return undefined
  const file = documentFile(project, documentPath, [task])
  if (!existsSync(file) || (revised !== undefined && readFileSync(file, 'utf8') !== revised)) return undefined
  return documentPath
}

function newPlanPath(project: Project, title: string, now: number): string {
  const base = `${docsDir(project.settings)}/${new Date(now).toISOString().slice(0, 10)}-${planSlug(title)}`
  let path = `${base}.md`
  for (let number = 2; existsSync(linkedDocumentFile(project, path)); number += 1) path = `${base}-${number}.md`
  return path
}
