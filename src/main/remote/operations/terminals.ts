/*
 * Gives a phone a terminal in a project: open, write, resize and close. Opening takes its folder
 * from the stored project, not from the phone, and checks access only. The others act on a
 * terminal id alone, so requireOwnTerminal must first tie that id to the calling device and
 * project.
 */
import { ServiceError } from '../../base/errors.ts'
import type { RemoteDevice } from '../../db/remoteDevices.ts'
import { getProject } from '../../db/projects.ts'
import { invalid } from '../errors.ts'
import {
  closeRemoteTerminal,
  openRemoteTerminal,
  remoteTerminalId,
  requireTerminalAccess,
  resizeRemoteTerminal,
  writeRemoteTerminal,
} from '../terminal.ts'
import { integer, object, string, type Validator } from '../validation.ts'
import { interactive, type Operations, project } from './operation.ts'

const between =
  (least: number, most: number): Validator<number> =>
  (value) => {
    const size = integer(value)
    // Both ends are allowed: for columns 20 and 400 pass, while 19 and 401 are refused.
    return size >= least && size <= most ? size : invalid('Invalid terminal dimensions.')
  }
const size = { cols: between(20, 400), rows: between(5, 200) }

/**
 * The project id is needed by the ownership check, though the handlers leave it out.
 */
const terminal = { ...project, terminalId: string(300, { notBlank: true }) }

/** What is typed may hold any character. */
const input: Validator<string> = (value) =>
  typeof value === 'string' && value.length > 0 && value.length <= 8192 ? value : invalid('Invalid terminal input.')

export const terminalOperations: Operations = {
  'terminal.open': interactive(
    object({ ...project, ...size }),
    ({ projectId, ...size }, { id }) => openRemoteTerminal(id, projectId, getProject(projectId).path, size),
    requireTerminalAccess,
  ),
  'terminal.write': interactive(
    object({ ...terminal, data: input }),
    ({ terminalId, data }) => writeRemoteTerminal(terminalId, data),
    requireOwnTerminal,
  ),
  'terminal.resize': interactive(
    object({ ...terminal, ...size }),
    ({ terminalId, ...size }) => resizeRemoteTerminal(terminalId, size),
    requireOwnTerminal,
  ),
  'terminal.close': interactive(
    object(terminal),
    ({ terminalId }) => closeRemoteTerminal(terminalId),
    requireOwnTerminal,
  ),
}

function requireOwnTerminal(
  { projectId, terminalId }: { readonly projectId: string; readonly terminalId: string },
  device: RemoteDevice,
): void {
  requireTerminalAccess()
  // The id can be worked out from device and project, so comparing is enough and no list of owners
  // is kept. The same device naming another project is refused too.
  if (terminalId === remoteTerminalId(device.id, projectId)) return
  throw new ServiceError('forbidden', 'Terminal belongs to another device or project.')
}
