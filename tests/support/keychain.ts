import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { makeFolder } from './repos.ts'

/** Lets anybody talk to anybody, and starts no services of the desktop by itself. */
const BUS = `<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen><policy context="default">
  <allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy></busconfig>`

/** The daemon goes into the background before it can be found on the bus. Fails with 127 where the program is missing. */
const ASK_FOR_KEYCHAIN =
  'dbus-send --session --print-reply --dest=org.freedesktop.DBus / org.freedesktop.DBus.GetNameOwner string:org.freedesktop.secrets'

let keychain: ChildProcess | undefined
const endKeychain = (): unknown => keychain?.pid && process.kill(-keychain.pid)
if (process.env['VITEST']) (await import('vitest')).afterAll(endKeychain)
else process.on('exit', endKeychain)

/** Gives the address of a bus with an unlocked keychain. Once for each file of tests. A Mac's keychain needs none. */
export async function startKeychain(): Promise<string> {
  if (process.platform === 'darwin') return ''
  const home = makeFolder({ 'bus.conf': BUS })
  const script = `
    printf pass | gnome-keyring-daemon --unlock >&2
    until ${ASK_FOR_KEYCHAIN} >&2 || [ $? = 127 ]; do sleep 0.02; done
    echo "$DBUS_SESSION_BUS_ADDRESS"
    exec sleep 600`
  keychain = spawn('dbus-run-session', [`--config-file=${home}/bus.conf`, '--', 'sh', '-c', script], {
    env: { ...process.env, HOME: home, XDG_DATA_HOME: home, XDG_RUNTIME_DIR: home },
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: true,
  })
  return String((await once(keychain.stdout!, 'data'))[0]).trim()
}
