/**
 * Which agent runtimes may run a launch profile that needs the guard, and why not.
 *
 * Asking is asynchronous, for it starts the installed program to learn its version. It holds up nothing else, and callers that
 * ask at the same time share one answer. A program that doesn't answer in time is given more of it: on a busy machine it would
 * be taken for missing, and an agent without a guard take its place.
 *
 *     const { cliVersion } = await requireRuntimeGuardCompatibility('claude', 'worker')   // or GUARD_UNAVAILABLE_MESSAGE
 *     const guard = prepareGuard({ provider: 'claude', cliVersion, profile: 'worker', context })
 */
import { AGENT_RUNTIMES, PROGRAMS, SUBSCRIPTION_ORDER } from '../../shared/programs/index.ts'
import type { AgentProvider, SubscriptionProvider } from '../../shared/types.ts'
import { agentEnv } from '../base/env.ts'
import { probe, type ProbeResult } from '../base/processes.ts'
import { isMacSandboxAvailable } from './sandboxProfiles.ts'

/** Other parts compare this text. */
export const GUARD_UNAVAILABLE_MESSAGE = 'Agent guard unavailable for this provider/CLI version'

const AGENT_PROFILES = ['agent', 'worker', 'read-only'] as const

const OPENROUTER_RUNTIME_VERSION = 'api-1'
const UNGUARDED_CLI_VERSION = 'unguarded'
const ANY_RELEASE = '*'

interface AdmittedProfile {
  readonly provider: AgentProvider
  /** One exact version, any release ("*"), or the marker of a runtime that has no version. */
  readonly cliVersion: string
  readonly profile: string
  /** What admits the entry. */
  readonly evidence: string
}

const RUNTIMES: readonly Omit<AdmittedProfile, 'profile'>[] = [
  {
    provider: 'openrouter',
    cliVersion: OPENROUTER_RUNTIME_VERSION,
    evidence: 'By decision: its shell runs in the macOS sandbox. Not yet run on a Mac by this project.',
  },
  ...SUBSCRIPTION_ORDER.map((provider) => ({
    provider,
    cliVersion: PROGRAMS[provider].guarded ? ANY_RELEASE : UNGUARDED_CLI_VERSION,
    evidence: PROGRAMS[provider].admission,
  })),
]

const ADMITTED: readonly AdmittedProfile[] = RUNTIMES.flatMap((runtime) =>
  AGENT_PROFILES.map((profile) => ({ ...runtime, profile })),
)

const SUFFIX = String.raw`(?:[-+][\w.-]+)?`
const RELEASE_VERSION = new RegExp(String.raw`^\d+\.\d+\.\d+${SUFFIX}$`)

/** Whether the provider's program has no place for a guard and is let run without one. */
export function isUnguardedProvider(provider: AgentProvider): boolean {
  return provider !== 'openrouter' && !PROGRAMS[provider].guarded
}

/** The entry that admits this version for the profile, with the version in place of a wildcard. */
export function guardCompatibility(
  provider: AgentProvider,
  cliVersion: string,
  profile: string,
): AdmittedProfile | undefined {
  const version = cliVersion.trim()
  const found = admittedEntries(provider, profile).find(
    (entry) =>
      entry.cliVersion === version ||
      (entry.cliVersion === ANY_RELEASE && RELEASE_VERSION.test(version) && hasReleases(provider)),
  )
  return found && { ...found, cliVersion: version }
}

export function requireGuardCompatibility(provider: AgentProvider, cliVersion: string, profile: string): void {
  if (!guardCompatibility(provider, cliVersion, profile)) throw new Error(GUARD_UNAVAILABLE_MESSAGE)
}

function admittedEntries(provider: AgentProvider, profile: string): readonly AdmittedProfile[] {
  return ADMITTED.filter((entry) => entry.provider === provider && entry.profile === profile.trim())
}

function hasReleases(provider: AgentProvider): boolean {
  return !isUnguardedProvider(provider) && provider !== 'openrouter'
}

/** The version in what a program answers to "--version". */
function parseCliVersion(provider: AgentProvider, output: string): string | undefined {
  if (isUnguardedProvider(provider)) return undefined
  if (provider === 'openrouter') return new RegExp(`^api-\\d+${SUFFIX}$`).exec(output.trim())?.[0]
  return new RegExp(String.raw`\b\d+\.\d+\.\d+${SUFFIX}\b`).exec(output)?.[0]
}

const ANSWER_MS = 3000
const LATE_ANSWER_MS = 20_000

/** Questions that have no answer yet. */
const asked = new Map<AgentProvider, Promise<string | undefined>>()

/** The installed version, or the marker of a runtime without one; undefined when it can't be used here. */
export async function detectCliVersion(provider: AgentProvider): Promise<string | undefined> {
  if (provider === 'openrouter') return isMacSandboxAvailable() ? OPENROUTER_RUNTIME_VERSION : undefined
  const pending = asked.get(provider)
  if (pending) return pending
  const answer = askProgram(provider).finally(() => asked.delete(provider))
  asked.set(provider, answer)
  return answer
}

async function askProgram(provider: SubscriptionProvider): Promise<string | undefined> {
  const ask = (timeoutMs: number): Promise<ProbeResult> =>
    probe(PROGRAMS[provider].command, ['--version'], { env: agentEnv(), timeoutMs })
  const first = await ask(ANSWER_MS)
  const { code, stdout } = first.timedOut ? await ask(LATE_ANSWER_MS) : first
  if (code !== 0) return undefined
  return isUnguardedProvider(provider) ? UNGUARDED_CLI_VERSION : parseCliVersion(provider, stdout)
}

/** What admits the installed runtime for the profile. Never rejects. */
export async function checkRuntimeGuardCompatibility(
  provider: AgentProvider,
  profile: string,
): Promise<AdmittedProfile | undefined> {
  if (admittedEntries(provider, profile).length === 0) return undefined
  const cliVersion = await detectCliVersion(provider)
  return cliVersion === undefined ? undefined : guardCompatibility(provider, cliVersion, profile)
}

/** As `checkRuntimeGuardCompatibility`, but rejects with GUARD_UNAVAILABLE_MESSAGE. */
export async function requireRuntimeGuardCompatibility(
  provider: AgentProvider,
  profile: string,
): Promise<AdmittedProfile> {
  const admitted = await checkRuntimeGuardCompatibility(provider, profile)
  if (!admitted) throw new Error(GUARD_UNAVAILABLE_MESSAGE)
  return admitted
}

/** A provider with what `detectCliVersion` gave for it. */
export interface DetectedRuntime {
  readonly provider: AgentProvider
  readonly cliVersion?: string | undefined
}

function guardUnavailableReason({ provider, cliVersion }: DetectedRuntime, profile = 'agent'): string {
  const name = AGENT_RUNTIMES[provider].guardName
  if (cliVersion === undefined) {
    return provider === 'openrouter'
      ? `${name} requires the macOS sandbox (sandbox-exec), which is unavailable on this platform`
      : `${name} is not installed or its version could not be read`
  }
  if (guardCompatibility(provider, cliVersion, profile)) {
    return isUnguardedProvider(provider)
      ? `${name} is admitted without a guard, but the run could not be prepared`
      : `${name} ${cliVersion} is admitted, but the guarded run could not be prepared`
  }
  const admitted = admittedEntries(provider, profile).map((entry) =>
    entry.cliVersion === ANY_RELEASE ? 'any installed version' : entry.cliVersion,
  )
  const list = admitted.join(', ') || 'none'
  return `${name} ${cliVersion} is not admitted for the ${profile} profile (admitted: ${list})`
}

/** The whole refusal for a choice of runtimes, of which none could be used. */
export function guardUnavailableMessage(runtimes: readonly DetectedRuntime[], profile = 'agent'): string {
  const distinct = runtimes.filter(
    ({ provider }, index) => runtimes.findIndex((runtime) => runtime.provider === provider) === index,
  )
  const told = distinct.map(
    (runtime) => `${runtime.provider} (${runtimeState(runtime)}): ${guardUnavailableReason(runtime, profile)}`,
  )
  return told.length === 0 ? GUARD_UNAVAILABLE_MESSAGE : `${GUARD_UNAVAILABLE_MESSAGE}: ${told.join('; ')}`
}

function runtimeState({ provider, cliVersion }: DetectedRuntime): string {
  if (isUnguardedProvider(provider)) return cliVersion === undefined ? 'CLI not installed' : 'CLI installed, unguarded'
  if (provider === 'openrouter') return `runtime ${cliVersion ?? 'sandbox unavailable'}`
  return `CLI ${cliVersion ?? 'not installed'}`
}
