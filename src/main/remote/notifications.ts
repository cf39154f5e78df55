import type { Task } from '../../shared/types.ts'
import { ServiceError } from '../base/errors.ts'
import { getDb } from '../db/open.ts'
import { listProjects } from '../db/projects.ts'
import { lookupDevice, pairedDevices, type RemoteDevice } from '../db/remoteDevices.ts'
import {
  addNotification,
  findNotification,
  type NotificationKind,
  type RemoteNotification,
} from '../db/remoteNotifications.ts'
import { purgeRemoteRecords } from '../db/remoteUpkeep.ts'
import { taskWatchers } from '../db/remoteWatches.ts'
import { findTask, listTasks } from '../db/tasks.ts'
import { type BusEvent, subscribe } from '../events.ts'
import { allowsProject, requireProject } from './devices.ts'
import { isPhoneBackgrounded } from './presence.ts'
import { createPushQueue, type Pushes } from './pushQueue.ts'

/** For so long the relay may take a phone for connected that has gone. */
const DOUBT_MS = 60_000

/** The ways to the phones of one relay. */
interface PhoneLine {
  readonly relayUrl: string
  readonly isConnected: () => boolean
  readonly hasSession: (deviceId: string) => boolean
  /** Resolves with false when the phone has not got the event. */
  readonly event: (deviceId: string, name: string, data: object) => Promise<boolean>
  /** Wakes the phone. The relay and the phone's maker see nothing but the hint. */
  readonly push: (deviceId: string, hint: string) => Promise<unknown>
}

export interface Notifier {
  /** The phone has said something, and so is there. */
  readonly heard: (deviceId: string) => void
  /** The relay has lost the phone. */
  readonly left: (deviceId: string) => void
  /** The relay is there again. */
  readonly resume: () => void
  readonly stop: () => void
}

/** What a phone learns for a hint. */
export function getNotification(device: RemoteDevice, hint: string): RemoteNotification {
  const notification = findNotification(device.id, hint)
  try {
    if (notification && requireProject(device, notification.projectId)) return notification
  } catch {
    // Out of the phone's sight, or gone.
  }
  throw new ServiceError('not_found', 'Notification not found.')
}

/** Tells phones of the tasks that they watch, from now on and while the user is not at the desktop. */
export function startNotifier(line: PhoneLine, pushes: Pushes, isUserActive: () => boolean): Notifier {
  const known = new Map<string, ReadonlySet<NotificationKind>>()
  for (const { id } of listProjects()) for (const task of listTasks(id)) known.set(task.id, new Set(kindsOf(task)))
  const queue = createPushQueue(line, (id) => mayHear(lookupDevice(id), line.relayUrl), pushes)
  /** What connected phones were told last, unless they have said anything since. */
  const told = new Map<string, { readonly hint: string; readonly at: number }>()

  const notify = (task: Task, kind: NotificationKind): void => {
    purgeRemoteRecords(getDb())
    if (isUserActive()) return
    const watchers = taskWatchers(task.id)
    const { id: taskId, projectId } = task
    for (const device of pairedDevices(line.relayUrl)) {
      if (!watchers.includes(device.id) || !device.canRead || !allowsProject(device, projectId)) continue
      const hint = addNotification(device.id, { kind, projectId, taskId })
      if (!line.hasSession(device.id) || isPhoneBackgrounded(device.id)) {
        queue.enqueue(device.id, hint)
        continue
      }
      line
        .event(device.id, 'notification', { hint, kind, projectId, taskId })
        .then((arrived) => {
          if (arrived && line.hasSession(device.id)) told.set(device.id, { hint, at: performance.now() })
          else queue.enqueue(device.id, hint)
        })
        .catch((error: unknown) => console.error('A phone could not be told of a task', error))
    }
  }
  const hear = (event: BusEvent): void => {
    if (event.type === 'taskRemoved') known.delete(event.payload.id)
    if (event.type !== 'taskChanged' && event.type !== 'runChanged') return
    const task = findTask(event.type === 'taskChanged' ? event.payload.id : event.payload.taskId)
    if (!task) return
    const runFailed = event.type === 'runChanged' && event.payload.status === 'failed'
    const kinds = new Set([...kindsOf(task), ...(runFailed ? (['task_failed'] as const) : [])])
    const before = known.get(task.id)
    known.set(task.id, kinds)
    for (const kind of kinds) if (!before?.has(kind)) notify(task, kind)
  }
  const end = subscribe(hear)
  return {
    heard: (deviceId) => void told.delete(deviceId),
    left: (deviceId) => {
      const last = told.get(deviceId)
      told.delete(deviceId)
      if (last && performance.now() - last.at < DOUBT_MS) queue.enqueue(deviceId, last.hint)
    },
    resume: queue.resume,
    stop: () => {
      end()
      queue.stop()
    },
  }
}

function mayHear(device: RemoteDevice | undefined, relayUrl: string): boolean {
  return (
    device !== undefined &&
    device.revokedAt === null &&
    device.pairedAt !== null &&
    device.canRead &&
    device.relayUrl === relayUrl
  )
}

function kindsOf({ column, runState }: Task): readonly NotificationKind[] {
  const holds: readonly (readonly [NotificationKind, boolean])[] = [
    ['review_requested', column === 'review' && runState === 'waiting'],
    ['task_completed', column === 'done'],
    ['task_failed', runState === 'failed'],
    ['input_required', runState === 'needs_input'],
  ]
  return holds.flatMap(([kind, is]) => (is ? [kind] : []))
}
