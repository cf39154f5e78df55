/**
 * Profiles for the macOS sandbox, under which the project's commands and checks run: they read everything, and write only
 * to the project, to scratch places and to a few devices.
 *
 * In a profile the last rule that matches an operation decides.
 */
import { existsSync } from 'node:fs'
import { canonicalPath } from '../base/paths.ts'
import { sbplString, subpath, systemTempRoots, tempSandboxRules } from './tempRoots.ts'

export interface SandboxOptions {
  /** A private folder that the command may write, and where it may open sockets. */
  readonly scratchDir?: string
  /** Let the command reach servers on this computer, and be one. */
  readonly loopback?: boolean
  /** The one socket outside the scratch folder that the command may connect to. */
  readonly brokerSocket?: string
}

const DEVICE_SINKS = ['/dev/null', '/dev/zero', '/dev/dtracehelper', '/dev/tty']

/** Filters for the devices that any program may write. */
export const DEVICE_FILTERS: readonly string[] = DEVICE_SINKS.map((path) => `(literal ${sbplString(path)})`)

/** Whether commands can be held by the macOS sandbox here. */
export function isMacSandboxAvailable(): boolean {
  return process.platform === 'darwin' && existsSync('/usr/bin/sandbox-exec')
}

/** The profile of one command. A text in place of the options is the scratch folder. */
export function projectSandboxProfile(projectRoot: string, scratch?: string | SandboxOptions): string {
  const options = typeof scratch === 'string' ? { scratchDir: scratch } : (scratch ?? {})
  return [
    '(version 1)',
    '(deny default)',
    '(allow file-read* process-exec process-fork sysctl-read)',
    '(allow signal (target same-sandbox))',
    `(allow file-write* ${DEVICE_FILTERS.join(' ')})`,
    ...tempSandboxRules(systemTempRoots()),
    ...(options.loopback ? loopbackRules(options) : []),
    ...(options.scratchDir === undefined ? [] : [`(allow file-write* ${realSubpath(options.scratchDir)})`]),
    `(allow file-write* ${realSubpath(projectRoot)})`,
  ].join('\n')
}

/** The filter for a folder wherever links to it lead, since the system compares real paths. */
export function realSubpath(path: string): string {
  return subpath(canonicalPath(path))
}

interface LoopbackFilters {
  readonly inbound: readonly string[]
  readonly outbound: readonly string[]
  /** What stays closed although `outbound` covers it. */
  readonly deniedOutbound: readonly string[]
}

export function loopbackFilters({ scratchDir, brokerSocket }: SandboxOptions): LoopbackFilters {
  const scratch = scratchDir === undefined ? [] : [realSubpath(scratchDir)]
  const broker = brokerSocket === undefined ? [] : [`(path-literal ${sbplString(canonicalPath(brokerSocket))})`]
  const debugPort = process.env['KIVO_DEBUG_PORT'] ?? ''
  const isPort = /^\d+$/.test(debugPort) && Number(debugPort) >= 1 && Number(debugPort) <= 65_535
  return {
    inbound: ['(local ip "localhost:*")', ...scratch.map((filter) => `(local unix-socket ${filter})`)],
    outbound: [
      '(remote ip "localhost:*")',
      ...[...scratch, ...broker].map((filter) => `(remote unix-socket ${filter})`),
    ],
    // Whoever reaches the debugging port controls the application.
    deniedOutbound: isPort ? [`(remote ip "localhost:${Number(debugPort)}")`] : [],
  }
}

function loopbackRules(options: SandboxOptions): readonly string[] {
  const { inbound, outbound, deniedOutbound } = loopbackFilters(options)
  return [
    ...inbound.flatMap((filter) => [`(allow network-bind ${filter})`, `(allow network-inbound ${filter})`]),
    ...outbound.map((filter) => `(allow network-outbound ${filter})`),
    ...deniedOutbound.map(denyOutbound),
  ]
}

/** The profile compiler drops a plain denial of one port that follows the permission for all of them. */
export function denyOutbound(filter: string): string {
  return `(deny network-outbound (with no-report) ${filter})`
}
