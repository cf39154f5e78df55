/**
 * Checks of a guarded task run in a sandbox, and macOS starts no sandbox inside another. So checks that start one of their
 * own reach this broker instead. It runs the system's tool outside, with the rules of the gate behind those asked for.
 */
import { randomBytes } from 'node:crypto'
import { chmodSync, copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { within } from '../../../shared/within.ts'
import { gateEnforcementRules } from '../../agentGuard/gateEnforcement.ts'
import type { Env } from '../../base/env.ts'
import { canonicalPath } from '../../base/paths.ts'
import { makeSocketTemp, removePrivateTemp } from '../../base/privateTemp.ts'
import type { RunningProcess } from '../../base/processes.ts'
import { shellQuote } from '../../base/shellQuote.ts'
import { serveCall } from './call.ts'
import { withBroker } from './environment.ts'
import { BROKER_FILES, REAL_SANDBOX_EXEC } from './protocol.ts'
import { gateSupportedOperations } from './systemOperations.ts'

export interface SandboxBroker {
  /** The only socket outside their scratch folder that the checks must reach. */
  readonly socketPath: string
  /** The environment with which a check finds the broker. */
  readonly env: (base: Env) => Env
  /** Ends everything that was started for a check. */
  readonly terminate: () => void
  readonly close: () => Promise<void>
}

interface BrokerOptions {
  /** The only project folder that the checks may write. */
  readonly root: string
  readonly scratchDir: string
}

/** The build puts the programs that run inside the checks beside the core. */
const PROGRAMS = fileURLToPath(new URL('commands/broker', import.meta.url))

const CLOSE_LIMIT_MS = 500

export async function startSandboxBroker(
  { root, scratchDir }: BrokerOptions,
  launcher = REAL_SANDBOX_EXEC,
  programs = PROGRAMS,
): Promise<SandboxBroker> {
  const folder = canonicalPath(makeSocketTemp('vsb'))
  const socketPath = join(folder, BROKER_FILES.socket)
  const token = randomBytes(32).toString('hex')
  const running = new Set<RunningProcess>()
  const connections = new Set<Socket>()
  const server = createServer()
  let isClosed = false
  try {
    if (/["\\]/.test(folder)) throw new Error('Unsupported temp path for the sandbox broker')
    const { denied, processInfo, locks } = await gateSupportedOperations(launcher)
    const enforce = (outboundAlreadyLoopbackOnly: boolean): string => {
      const options = { scratchDir, loopback: true, brokerSocket: socketPath, outboundAlreadyLoopbackOnly }
      return gateEnforcementRules(root, options, denied, processInfo, locks).join('\n')
    }
    const rules = {
      folder,
      token,
      launcher,
      running,
      enforcement: enforce(false),
      loopbackEnforcement: enforce(true),
      isClosed: () => isClosed,
    }
    server.on('connection', (socket) => {
      connections.add(socket)
      socket.once('close', () => connections.delete(socket))
      serveCall(socket, rules)
    })
    writePrograms(folder, programs)
    await listen(server, socketPath)
  } catch (error) {
    server.close()
    removePrivateTemp(folder)
    throw error
  }

  const terminate = (): void => {
    for (const command of running) command.signal('SIGKILL')
  }
  return {
    socketPath,
    env: (base) => withBroker(base, { folder, token }),
    terminate,
    close: async () => {
      if (isClosed) return
      isClosed = true
      terminate()
      await within(CLOSE_LIMIT_MS, Promise.all([...running].map((command) => command.end)))
      for (const socket of connections) socket.destroy()
      await new Promise((resolve) => server.close(resolve))
      removePrivateTemp(folder)
    },
  }
}

function writePrograms(folder: string, programs: string): void {
  for (const name of [BROKER_FILES.shim, BROKER_FILES.intercept]) {
    copyFileSync(join(programs, name), join(folder, name))
    chmodSync(join(folder, name), 0o600)
  }
  mkdirSync(join(folder, BROKER_FILES.programs), { mode: 0o700 })
  const stand = [process.execPath, join(folder, BROKER_FILES.shim)].map(shellQuote).join(' ')
  const byName = `#!/bin/sh\nexec ${stand} sandbox-exec "$@"\n`
  writeFileSync(join(folder, BROKER_FILES.programs, 'sandbox-exec'), byName, { mode: 0o700 })
}

async function listen(server: Server, path: string): Promise<void> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(path, resolve)
  })
  server.on('error', (error) => console.warn('The sandbox broker can’t take a call', error))
  server.unref()
  chmodSync(path, 0o600)
}
