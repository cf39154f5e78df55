/*
 * Describes one visible repository: its facts from the context, a few fields of its package.json
 * and, on request, its README. The facts are built first and go into every successful answer,
 * except that later README pages carry a single line in their place. Files go through one reader
 * that tells a missing file from one that exists but is not served. Without the README the answer
 * is an ordinary page; with it, the text is served by lines.
 */
import { join } from 'node:path'
import { targetAt } from '../../base/paths.ts'
import { asRecord, type JsonRecord } from '../../../shared/json.ts'
import { page } from '../pages.ts'
import { realPath } from '../../base/realPath.ts'
import type { ProjectToolsContext, ProjectToolsRepo } from './context.ts'
import { isBinary, MAX_FILE_BYTES, readIfExists } from '../../base/files.ts'
import { pageOfLines } from './lineWindow.ts'
import { clipDescription } from './overview.ts'
import { label, refusal, roots } from './paths.ts'
import { fail, type ToolResult } from './results.ts'

const PACKAGE_FIELDS = ['name', 'description', 'scripts']

/** One repository's state and manifest; its README only when asked for. */
export function repositoryInfo(context: ProjectToolsContext, args: JsonRecord): ToolResult {
  const { includeReadme, readmeOffset: offset, readmeLimit: limit, cursor } = args
  const repo = findRepo(context, args['repo'])
  if (typeof repo === 'string') return fail(repo)
  if (includeReadme !== undefined && typeof includeReadme !== 'boolean') {
    return fail('includeReadme must be a boolean.')
  }
  const { path } = repo
  const current = path === context.currentRepo
  // The current repository is read where the run works, so its own changes show; the others are
  // read in the project folder.
  const folder = current ? context.cwd : join(context.projectPath, path)
  const facts = [...describeRepo(repo, current), ...describePackage(readFrom(context, folder, 'package.json'))]

  if (!includeReadme) {
    const resource = `repository_info:${path}`
    // Here only the README's place is checked, not its size or content. One that is too large or
    // binary is still announced, and the problem is told when the text is asked for.
    const readme = realPath(join(folder, 'README.md'))
    if (readme === undefined || refusal(readme, roots(context))) {
      return page(resource, [...facts, '', 'README.md: (none)'].join('\n'), cursor)
    }
    const shown = path === '.' ? 'README.md' : `${path}/README.md`
    const hint = `pass includeReadme=true (optional readmeOffset/readmeLimit) or read_file("${shown}")`
    // The hint begins with a small "pass"; dropping that letter and writing "P" makes it open a
    // sentence.
    const note = `README.md: omitted by default. P${hint.slice(1)}.`
    return page(resource, [...facts, '', note].join('\n'), cursor, {
      omissions: [`README.md omitted by default; ${hint}`],
    })
  }

  // The README has a resource name of its own, so a cursor from the short answer does not fit it.
  const resource = `repository_info:${path}:readme`
  const readme = readFrom(context, folder, 'README.md')
  if (readme === undefined) return page(resource, [...facts, '', 'README.md: (none)'].join('\n'), cursor)
  if ('problem' in readme) {
    const body = [...facts, '', `README.md: ${readme.problem}`].join('\n')
    return page(resource, body, cursor, { omissions: [readme.problem] })
  }
  // The offset and limit are checked in here, so a wrong value is reported only when there is a
  // README to show.
  return pageOfLines({
    resource,
    title: `README: ${label(context, readme.path)}`,
    body: readme.text,
    offset,
    limit,
    cursor,
    preface: cursor === undefined ? facts.join('\n') : `Repository: ${path} (README continuation)`,
  })
}

/** The repository that the agent names, or what it is told instead. */
function findRepo({ repos, hiddenRepos }: ProjectToolsContext, named: unknown): ProjectToolsRepo | string {
  if (typeof named !== 'string' || named.trim() === '') {
    return 'Pass "repo": a repository path from project_overview.'
  }
  // Brings the ways of writing a path to the one in the context: "./api/" becomes "api", and "./"
  // becomes empty and then ".".
  const path =
    named
      .trim()
      .replaceAll('\\', '/')
      .replace(/^(\.\/+)+/, '')
      .replace(/\/+$/, '') || '.'
  // Asked before the visible list, or a hidden repository would be called unknown.
  if (hiddenRepos.includes(path)) {
    return `Repository "${path}" is hidden in the project settings: it is not readable and must not be changed.`
  }
  const visible = repos.map((repo) => repo.path).join(', ') || '(none)'
  return repos.find((repo) => repo.path === path) ?? `Unknown repository "${path}". Visible repositories: ${visible}.`
}

function describeRepo(repo: ProjectToolsRepo, current: boolean): readonly string[] {
  const { path, branch, origin, manifests, isNew, description } = repo
  return [
    `Repository: ${path}${current ? ' (current; files read from your working directory)' : ''}`,
    `Branch: ${branch ?? 'unknown'}`,
    `Origin: ${origin ?? 'none'}`,
    `Manifests: ${manifests.join(', ') || '(none)'}`,
    ...(isNew ? ['State: new repository with no commits yet; it is empty.'] : []),
    '',
    `Description (written by the user): ${clipDescription(description) || '(none)'}`,
  ]
}

function describePackage(file: FoundFile | undefined): readonly string[] {
  // A package.json that is refused, too large or binary is left out without a word, unlike a
  // README.
  if (file === undefined || 'problem' in file) return []
  let manifest: unknown = null
  try {
    manifest = JSON.parse(file.text)
  } catch {
    // Told below, like a manifest that is null.
  }
  if (manifest === null) return ['', 'package.json: (invalid JSON)']
  const fields = asRecord(manifest)
  // The order is that of PACKAGE_FIELDS, and absent fields are dropped: {"name":"api","main":"x"}
  // is told as the name alone.
  const told = PACKAGE_FIELDS.filter((name) => name in fields).map((name) => [name, fields[name]])
  return ['', 'package.json:', JSON.stringify(Object.fromEntries(told), null, 2)]
}

/**
 * A problem means that the file is there but is not served. Where there is no such file, readFrom
 * gives undefined instead.
 */
type FoundFile = { readonly path: string; readonly text: string } | { readonly problem: string }

function readFrom(context: ProjectToolsContext, folder: string, name: string): FoundFile | undefined {
  const path = realPath(join(folder, name))
  if (path === undefined) return undefined
  // The real path is judged, so a link counts as the place it leads to.
  const reason = refusal(path, roots(context))
  if (reason !== undefined) return { problem: `Refused: "${name}" ${reason}.` }
  const found = targetAt(path)
  // A folder that bears the file's name is treated as missing.
  if (!found?.isFile()) return undefined
  if (found.size > MAX_FILE_BYTES) {
    return { problem: `"${name}" is too large (${found.size} bytes); use native file tools.` }
  }
  if (isBinary(path)) return { problem: `"${name}" is binary.` }
  const text = readIfExists(path)
  return text === null ? undefined : { path, text }
}
