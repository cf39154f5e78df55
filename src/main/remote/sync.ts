import type { ChatSnapshot, Project, Task } from '../../shared/types.ts'
import { sha256 } from '../base/digest.ts'
import { chatHistory } from '../chat/conversations.ts'
import { listProjects } from '../db/projects.ts'
import type { RemoteDevice } from '../db/remoteDevices.ts'
import { listTasks } from '../db/tasks.ts'
import { type BusEvent, currentSeq, epoch as busEpoch, eventsSince, subscribe } from '../events.ts'
import { allowsProject, deviceScope, requireDevice, requireProject } from './devices.ts'
import { LIMITS } from './relay/protocol.ts'

// A phone keeps a copy of what it may see: it takes a snapshot, follows the events, and after a break asks for those it has missed.

/** How far a phone's copy has come. It counts for one run of the core and one set of rights only. */
interface Position {
  readonly epoch: string
  readonly seq: number
}

export interface RemoteSnapshot extends Position {
  readonly projects: readonly Project[]
  /** By project. */
  readonly tasks: Readonly<Record<string, readonly Task[]>>
  readonly chat: Readonly<Record<string, ChatSnapshot>>
}

export type RemoteResume =
  (Position & { readonly gap: true }) | (Position & { readonly gap: false; readonly events: readonly BusEvent[] })

/** What stands around the events in their answer. */
const ENVELOPE_BYTES = 1024

/** So much reaches a phone in a moment, whatever a snapshot would cost. */
const SMALL_BYTES = 300_000

const epochs = new Map<string, { readonly scope: string; readonly epoch: string }>()

/** Asked for with every event, and different only when the phone's rights are. */
export function scopeEpoch(device: RemoteDevice): string {
  const scope = deviceScope(device)
  const known = epochs.get(device.id)
  if (known?.scope === scope) return known.epoch
  const epoch = `${busEpoch}_${sha256(scope).slice(0, 32)}`
  epochs.set(device.id, { scope, epoch })
  return epoch
}

/** Nothing here waits, so that the snapshot is exactly the state after its last event. */
export function snapshot({ id }: RemoteDevice, projectId?: string): RemoteSnapshot {
  const device = requireDevice(id, 'read')
  if (projectId !== undefined) requireProject(device, projectId)
  const seq = currentSeq()
  const projects = visibleProjects(device).filter((project) => projectId === undefined || project.id === projectId)
  return {
    epoch: scopeEpoch(device),
    seq,
    projects,
    tasks: Object.fromEntries(projects.map((project) => [project.id, listTasks(project.id)])),
    chat: Object.fromEntries(projects.map((project) => [project.id, chatHistory(project.id)])),
  }
}

export function visibleProjects(device: RemoteDevice): readonly Project[] {
  return listProjects()
    .filter(({ id }) => allowsProject(device, id))
    .map(forPhones)
}

export function resume({ id }: RemoteDevice, epoch: string, sinceSeq: number): RemoteResume {
  const device = requireDevice(id, 'read')
  const current = scopeEpoch(device)
  const missed = eventsSince(sinceSeq)
  if (epoch !== current || missed.gap) return { epoch: current, seq: missed.seq, gap: true }
  const events = missed.events.filter((event) => isVisible(device, event)).map(eventForPhones)
  if (!areWorthTheirSize(events, device)) return { epoch: current, seq: missed.seq, gap: true }
  return { epoch: current, seq: missed.seq, gap: false, events }
}

/**
 * Each event holds its whole record, so a card or a reply that has told of its progress for some minutes can be larger
 * than the snapshot that the phone takes instead.
 */
function areWorthTheirSize(events: readonly BusEvent[], device: RemoteDevice): boolean {
  const fitInto = (bytes: number): boolean => {
    let left = bytes
    return events.every((event) => (left -= byteSize(event) + 1) >= 0)
  }
  return fitInto(SMALL_BYTES) || fitInto(Math.min(byteSize(snapshot(device)), LIMITS.transferBytes - ENVELOPE_BYTES))
}

function byteSize(value: object): number {
  return Buffer.byteLength(JSON.stringify(value))
}

/** Hands on every event that the phone may see, as long as it may, until the returned function is called. */
export function subscribeRemote(
  deviceId: string,
  listener: (event: BusEvent, device: RemoteDevice) => void,
): () => void {
  requireDevice(deviceId, 'read')
  return subscribe((event) => {
    if (event.localOnly || event.projectId === undefined) return
    const device = readable(deviceId)
    if (device && isVisible(device, event)) listener(eventForPhones(event), device)
  })
}

function readable(deviceId: string): RemoteDevice | undefined {
  try {
    return requireDevice(deviceId, 'read')
  } catch {
    return undefined
  }
}

function isVisible(device: RemoteDevice, { localOnly, projectId }: BusEvent): boolean {
  return !localOnly && projectId !== undefined && allowsProject(device, projectId)
}

function eventForPhones(event: BusEvent): BusEvent {
  return event.type === 'projectChanged' ? { ...event, payload: forPhones(event.payload) } : event
}

/** Deploy commands often hold tokens, and the user's own tool servers are no business of a phone. */
function forPhones(project: Project): Project {
  const { deployCommands: _commands, mcpOverrides: _servers, ...settings } = project.settings
  return { ...project, settings }
}
