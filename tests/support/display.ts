import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { afterAll, vi } from 'vitest'
import { PATIENCE } from './patience.ts'

/** A screen of its own with a small window manager, for what a hidden window can't show. */
export interface Display {
  /** For the environment of whoever opens windows on it. */
  readonly name: string
  /** Runs xdotool on this screen and gives what it printed. */
  readonly xdotool: (...args: readonly string[]) => string
}

export async function startDisplay(): Promise<Display> {
  // The server chooses a free number and writes it to the descriptor. Whenever its last client leaves it would start anew, and
  // lose a window manager that connects at that moment.
  const server = spawn('Xvfb', ['-displayfd', '3', '-noreset', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = (await once(server.stdio[3] as Readable, 'data')) as [Buffer]
  const name = `:${number.toString().trim()}`
  const env = { ...process.env, DISPLAY: name }
  const manager = spawn('openbox', { env, stdio: 'ignore' })
  afterAll(() => {
    manager.kill()
    server.kill()
  })
  const xdotool: Display['xdotool'] = (...args) => spawnSync('xdotool', args, { env, encoding: 'utf8' }).stdout.trim()
  // Only a window manager that is at work knows of desktops.
  await vi.waitUntil(() => xdotool('get_desktop'), PATIENCE)
  return { name, xdotool }
}
