import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { PROJECT_TOOLS_SERVER } from '../../shared/projectTools.ts'
import { adapterCapabilities } from '../../shared/programs/index.ts'
import type { AdapterCapabilities } from '../../shared/programs/program.ts'
import { errorText } from '../../shared/texts.ts'
import type { AgentProvider, TaskAttachment, Tier } from '../../shared/types.ts'
import type { LaunchProfile } from '../agents/contract.ts'
import { canonicalPath } from '../base/paths.ts'
import type { McpRunResolution, ResolvedMcpServer } from '../mcp/inject.ts'
import { sha256 } from '../base/digest.ts'

interface LaunchRequest {
  /** The project tools are attached. */
  readonly useTools?: boolean
  readonly codexApps?: boolean | undefined
  readonly webSearch?: boolean | undefined
  readonly tier?: Tier | undefined
  readonly effort?: string | undefined
}

/** How an agent is started. An absent field leaves the matter to the agent program. */
export interface LaunchPolicy {
  readonly profile: LaunchProfile
  readonly capabilities: AdapterCapabilities
  readonly readOnly: boolean
  readonly webSearch?: boolean
  readonly skipProjectDocs?: true
  readonly codexApps?: boolean
  readonly effort?: string
  readonly imageGeneration?: true
}

export function resolveLaunchPolicy(
  provider: AgentProvider,
  profile: LaunchProfile,
  { useTools = false, codexApps, webSearch = true, tier, effort }: LaunchRequest = {},
): LaunchPolicy {
  const capabilities = adapterCapabilities(provider)
  const apps = provider === 'openrouter' ? false : codexApps
  const base = {
    profile,
    capabilities,
    ...(useTools ? { skipProjectDocs: true as const } : {}),
    ...(apps === undefined ? {} : { codexApps: apps }),
  }
  switch (profile) {
    case 'title':
      return {
        profile,
        capabilities,
        readOnly: true,
        webSearch: false,
        skipProjectDocs: true,
        codexApps: false,
        effort: effort ?? 'low',
      }
    case 'chat':
      return { ...base, readOnly: true, webSearch, effort: effort ?? 'medium' }
    case 'agent':
      return {
        profile,
        capabilities,
        readOnly: false,
        webSearch: capabilities.webSearchControl === 'explicit' && webSearch,
        ...(useTools && capabilities.projectTools ? { skipProjectDocs: true as const } : {}),
        codexApps: false,
        effort: effort ?? 'high',
      }
    case 'read-only':
      return { ...base, readOnly: true, webSearch, effort: effort ?? 'high' }
    case 'image':
      return { ...base, readOnly: false, ...(effort === undefined ? {} : { effort }), imageGeneration: true }
    case 'worker':
      return { ...base, readOnly: false, webSearch, effort: effort ?? workerEffort(tier) }
  }
}

function workerEffort(tier: Tier | undefined): string {
  if (tier === 'trivial') return 'low'
  return tier === 'hard' ? 'high' : 'medium'
}

// Effective context

/** A private file that the project tools server reads. */
export interface WrittenSnapshot<Snapshot> {
  readonly snapshot: Snapshot
  readonly file: string
  readonly cleanup: () => void
}

interface ContextRequest<Snapshot> {
  readonly provider: AgentProvider
  readonly wantProjectTools: boolean
  /** The script of the project tools server, unless it was not built. */
  readonly findScript: () => string | null | undefined
  readonly buildSnapshot: () => Promise<WrittenSnapshot<Snapshot>>
  readonly resolveMcp: (projectTools?: { readonly file: string; readonly script: string }) => Promise<McpRunResolution>
}

export interface EffectiveContext<Snapshot> {
  readonly capabilities: AdapterCapabilities
  /** The project tools are really attached. */
  readonly useTools: boolean
  readonly contextMode: 'project-tools' | 'inline'
  readonly snapshotFailed: boolean
  readonly snapshotError?: string
  /** Only while the tools are attached. */
  readonly snapshot?: Snapshot
  readonly mcpServers: readonly ResolvedMcpServer[]
  /** A message for each server left out. */
  readonly mcpSkipped: readonly string[]
  /** User servers that an agent run may use. */
  readonly mcpAgentAllowed: readonly string[]
  readonly cleanup: () => void
}

/** Settles which tools a run really gets. A snapshot that fails only costs the run its project tools. */
export async function prepareEffectiveContext<Snapshot>(
  request: ContextRequest<Snapshot>,
): Promise<EffectiveContext<Snapshot>> {
  const capabilities = adapterCapabilities(request.provider)
  const script = request.wantProjectTools && capabilities.projectTools ? request.findScript() : undefined
  let written: WrittenSnapshot<Snapshot> | undefined
  let snapshotError: string | undefined
  if (script) {
    try {
      written = await request.buildSnapshot()
    } catch (error) {
      snapshotError = errorText(error)
    }
  }

  let resolution: McpRunResolution
  try {
    resolution = await request.resolveMcp(script && written ? { file: written.file, script } : undefined)
  } catch (error) {
    written?.cleanup()
    throw error
  }

  const attached = resolution.servers.some((server) => server.name === PROJECT_TOOLS_SERVER) ? written : undefined
  if (!attached) written?.cleanup()
  return {
    capabilities,
    useTools: attached !== undefined,
    contextMode: attached ? 'project-tools' : 'inline',
    snapshotFailed: snapshotError !== undefined,
    ...(snapshotError === undefined ? {} : { snapshotError }),
    ...(attached ? { snapshot: attached.snapshot } : {}),
    mcpServers: resolution.servers,
    mcpSkipped: resolution.skipped,
    mcpAgentAllowed: resolution.agentAllowed,
    cleanup: attached?.cleanup ?? (() => undefined),
  }
}

// Images that a session has already received

export interface ImageFingerprint {
  /** The attachment's id, or the digest of the file's place. */
  readonly id: string
  /** SHA-256 of the bytes. */
  readonly fingerprint: string
}

/** Depends on the order of keys, and must be the same after a restart. */
export function digest(value: unknown): string {
  return sha256(JSON.stringify(value))
}

export async function imageFingerprints(
  paths: readonly string[],
  attachments: readonly TaskAttachment[],
): Promise<readonly ImageFingerprint[]> {
  const fingerprints: ImageFingerprint[] = []
  for (const { id, path } of identifyImages(paths, attachments)) {
    fingerprints.push({ id, fingerprint: sha256(await readFile(path)) })
  }
  return fingerprints
}

/** The images that the agent session has not received, or not with their present bytes. */
export function newImages(
  paths: readonly string[],
  fingerprints: readonly ImageFingerprint[],
  confirmed: readonly ImageFingerprint[],
  attachments: readonly TaskAttachment[],
): readonly string[] {
  const known = new Set(confirmed.map(({ id, fingerprint }) => `${id}:${fingerprint}`))
  const current = new Map(fingerprints.map(({ id, fingerprint }) => [id, fingerprint]))
  return identifyImages(paths, attachments)
    .filter(({ id }) => current.has(id) && !known.has(`${id}:${current.get(id)}`))
    .map(({ path }) => path)
}

/** Each existing image once, however many names lead to it. */
function identifyImages(
  paths: readonly string[],
  attachments: readonly TaskAttachment[],
): readonly { readonly id: string; readonly path: string }[] {
  const ids = new Map(attachments.flatMap(({ id, path }) => [[canonicalPath(path), id] as const, [path, id] as const]))
  const seen = new Set<string>()
  return paths.filter(existsSync).flatMap((path) => {
    const canonical = canonicalPath(path)
    const id = ids.get(canonical) ?? ids.get(path) ?? digest(canonical)
    if (seen.has(id)) return []
    seen.add(id)
    return [{ id, path }]
  })
}
