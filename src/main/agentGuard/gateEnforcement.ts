import { systemTempRoots, tempSandboxScope } from './tempRoots.ts'
import { denyOutbound, DEVICE_FILTERS, loopbackFilters, realSubpath, type SandboxOptions } from './sandboxProfiles.ts'

// An earlier permission for one operation outlasts a later denial of its group ("file-write*"),
// so the members are denied by their own names too.

export const GATE_FILE_WRITE_OPERATIONS: readonly string[] = [
  'file-write*',
  'file-write-acl',
  'file-write-create',
  'file-write-data',
  'file-write-finderinfo',
  'file-write-flags',
  'file-write-mode',
  'file-write-owner',
  'file-write-setugid',
  'file-write-times',
  'file-write-unlink',
  'file-write-xattr',
]

/** Denied outside the write scope only: databases lock their files. */
export const GATE_FILE_LOCK_OPERATIONS: readonly string[] = ['file-lock']

/** Denied towards other sandboxes only: ordinary tools look at their own process. */
export const GATE_PROCESS_INFO_OPERATIONS: readonly string[] = [
  'process-info*',
  'process-info-dirtycontrol',
  'process-info-ledger',
  'process-info-listpids',
  'process-info-pidinfo',
  'process-info-pidfdinfo',
  'process-info-pidfileportinfo',
  'process-info-rusage',
  'process-info-sandbox-container',
  'process-info-setcontrol',
]

/**
 * What no check may do, by the names that macOS 26 knows. Not here, because ordinary programs don't start without them:
 * dynamic-code-generation, file-map-executable, file-test-existence, sysctl-write and process-codesigning.
 */
export const GATE_DENIED_OPERATIONS: readonly string[] = `
  appleevent-send authorization-right-obtain boot-arg-set consume-extension device* darwin-notification-post
  distributed-notification-post file-chroot file-clone file-graft file-ioctl file-issue-extension file-link file-mknod
  file-mount file-mount-update file-revoke file-search file-ungraft file-unmount fs-quota* fs-rename fs-snapshot*
  generic-issue-extension qtn-user hid-control iokit* iokit-open iokit-open* ipc* ipc-posix-shm ipc-posix-shm*
  ipc-posix-shm-read-data ipc-posix-shm-write* ipc-posix-shm-write-create ipc-posix-shm-write-data
  ipc-posix-shm-write-unlink ipc-posix-sem ipc-posix-sem* job-creation lsopen mach* mach-lookup mach-register
  necp-client-open nvram* opendirectory-user-modify process-iopolicy* process-legacy-codesigning*
  process-exec-update-label pseudo-tty sandbox-check socket-ioctl socket-option* system* system-socket system-fsctl
  system-info system-audit user-preference* user-preference-read user-preference-write managed-preference-read
  exception-entitlement storage-class-map`
  .trim()
  .split(/\s+/)

interface EnforcementOptions extends SandboxOptions {
  /** The requested profile reaches no further than this computer. A general denial would close the ports it opens. */
  readonly outboundAlreadyLoopbackOnly?: boolean
}

/**
 * Rules to put after the profile that a check asks for when it starts a sandbox of its own. They only take away: whatever
 * that profile allows, the check gets no further than the project's own profile lets it.
 */
export function gateEnforcementRules(
  projectRoot: string,
  options: EnforcementOptions = {},
  operations = GATE_DENIED_OPERATIONS,
  processInfoOperations = GATE_PROCESS_INFO_OPERATIONS,
  lockOperations = GATE_FILE_LOCK_OPERATIONS,
): readonly string[] {
  const temp = tempSandboxScope(systemTempRoots())
  const own = [...(options.scratchDir === undefined ? [] : [realSubpath(options.scratchDir)]), realSubpath(projectRoot)]
  const writable = [...DEVICE_FILTERS, ...temp.roots, ...temp.sharedEntries, ...own]
  const writes = [...GATE_FILE_WRITE_OPERATIONS, ...lockOperations].join(' ')
  const nothing = { inbound: [], outbound: [], deniedOutbound: [] }
  const { inbound, outbound, deniedOutbound } = options.loopback ? loopbackFilters(options) : nothing
  const keepsOutbound = options.outboundAlreadyLoopbackOnly && options.loopback
  return [
    ';; kIVO verification gate limits (appended last: last match wins)',
    `(deny ${writes}${exceptFor(writable)})`,
    ...(temp.privateEntries.length === 0
      ? []
      : [
          `(deny ${writes} (require-all (require-any ${temp.privateEntries.join(' ')})${exceptFor([...temp.sharedEntries, ...own])}))`,
        ]),
    `(deny network-bind network-inbound${exceptFor(inbound)})`,
    ...(keepsOutbound ? [] : [`(deny network-outbound${exceptFor(outbound)})`]),
    ...deniedOutbound.map(denyOutbound),
    '(deny signal (require-not (target same-sandbox)))',
    ...(processInfoOperations.length === 0
      ? []
      : [`(deny ${processInfoOperations.join(' ')} (require-not (target same-sandbox)))`]),
    ...operations.map((operation) => `(deny ${operation})`),
  ]
}

function exceptFor(filters: readonly string[]): string {
  return filters.length === 0 ? '' : ` (require-not (require-any ${filters.join(' ')}))`
}
