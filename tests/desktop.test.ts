import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { makeProgram } from './support/program.ts'
import { makeFolder } from './support/repos.ts'

const run = promisify(execFile)

const storing = `
  import { secureStorage } from './src/platform/secureStorage.ts'
  const [given] = process.argv.slice(2)
  if (!secureStorage.isEncryptionAvailable()) console.log('unavailable')
  else if (given) console.log(secureStorage.decryptString(Buffer.from(given, 'base64')))
  else console.log(secureStorage.encryptString('schlüssel').toString('base64'))`

test.runIf(process.platform === 'linux')('secrets outlive the process in the keychain, and need one', async () => {
  const { path, env } = await makeProgram(storing)
  const home = makeFolder()
  const own = { ...env, HOME: home, XDG_DATA_HOME: home, XDG_RUNTIME_DIR: home, DBUS_SESSION_BUS_ADDRESS: 'none:' }
  const { stdout: without } = await run(process.execPath, [path], { env: own })
  expect(without.trim()).toBe('unavailable')

  const script = `
    printf pass | gnome-keyring-daemon --unlock >"$HOME/keyring"
    secret=$("$0" "$1")
    echo "$secret"
    "$0" "$1" "$secret"
    "$0" "$1" "x$secret" || echo refused`
  const { stdout } = await run('dbus-run-session', ['--', 'sh', '-c', script, process.execPath, path], { env: own })
  const [secret, text, changed] = stdout.trim().split('\n')
  expect(secret).toMatch(/^[\w+/]{40,}=*$/)
  expect(text).toBe('schlüssel')
  expect(changed).toBe('refused')
})

test('each successor starts when the application has cleaned up, below the first process, and is ended with it', async () => {
  const log = join(makeFolder(), 'log')
  appendFileSync(log, '')
  const { path, env } = await makeProgram(`
    import { appendFileSync, readFileSync } from 'node:fs'
    import { onQuit, quit, relaunch } from './src/platform/lifecycle.ts'
    const say = (text) => appendFileSync(process.argv[2], text + ' ')
    const starts = readFileSync(process.argv[2], 'utf8').split('started').length
    setInterval(() => undefined, 1000)
    onQuit(async () => {
      await new Promise((resolve) => setTimeout(resolve, 50))
      say('cleaned')
    })
    say('started' + (starts > 1 ? ' below ' + process.ppid : ''))
    if (starts < 3) {
      relaunch()
      quit()
      quit()
    }`)
  const child = spawn(process.execPath, [path, log], { env, stdio: 'ignore' })
  const twice = `started cleaned started below ${child.pid} cleaned started below ${child.pid} `
  await vi.waitUntil(() => readFileSync(log, 'utf8') === twice, 20_000)
  child.kill('SIGTERM')
  expect(await once(child, 'exit')).toEqual([0, null])
  expect(readFileSync(log, 'utf8')).toBe(`${twice}cleaned `)
})

test('an error that nobody caught ends nothing', async () => {
  const { path, env } = await makeProgram(`
    import { surviveStrayErrors } from './src/main/startup/guards.ts'
    surviveStrayErrors()
    void Promise.reject(new Error('late answer'))
    setTimeout(() => { throw new Error('broken listener') })
    setTimeout(() => console.log('still here'), 20)`)
  const { stdout, stderr } = await run(process.execPath, [path], { env })
  expect(stdout).toBe('still here\n')
  expect(stderr).toMatch(/late answer[^]*broken listener/)
})
