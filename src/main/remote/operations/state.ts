/*
 * Answers what a phone asks to keep in step with the desktop: status, projects, sync data, the
 * fate of a command and notifications. Handlers get the calling device beside the parsed input and
 * hand it or its id on, so that each answer is made for that device. The presence entry instead
 * stores a flag, in memory only.
 */
import { requireCommand, commandStatus } from '../commands.ts'
import { desktopStatus } from '../desktopStatus.ts'
import { requireProject } from '../devices.ts'
import { getNotification } from '../notifications.ts'
import { setPhoneForeground } from '../presence.ts'
import { resume, snapshot, visibleProjects } from '../sync.ts'
import { boolean, id, integer, object, optional } from '../validation.ts'
import { nothing, type Operations, query } from './operation.ts'

/** How a phone keeps up with the desktop, and tells how it stands itself. */
export const stateOperations: Operations = {
  'desktop.status': query(nothing, (_, device) => desktopStatus(device)),
  'projects.list': query(nothing, (_, device) => visibleProjects(device)),
  'sync.snapshot': query(object({ projectId: optional(id) }), ({ projectId }, device) => snapshot(device, projectId)),
  'sync.resume': query(object({ epoch: id, sinceSeq: integer }), ({ epoch, sinceSeq }, device) =>
    resume(device, epoch, sinceSeq),
  ),
  'commands.status': query(
    object({ commandId: id }),
    ({ commandId }, device) => commandStatus(device.id, commandId),
    ({ commandId }, device) => {
      const { projectId } = requireCommand(device.id, commandId)
      // A command with no project needs only the lookup above; otherwise the device must also pass
      // the project check at the time it asks.
      if (projectId !== null) requireProject(device, projectId)
    },
  ),
  'notifications.get': query(object({ hint: id }), ({ hint }, device) => getNotification(device, hint)),
  'notifications.presence': query(object({ foreground: boolean }), ({ foreground }, device) =>
    setPhoneForeground(device.id, foreground),
  ),
}
