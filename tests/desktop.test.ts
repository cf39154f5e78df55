/*
 * Turns short source texts into programs with makeProgram and runs them as processes of their own,
 * because stored secrets, successors and stray errors show their behaviour only across the borders
 * of a process. The tests steer them with arguments, environment variables and files in a fresh
 * folder, and read the result from their output or a log. The first two tests share one program
 * that encrypts or decrypts a secret.
 */
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { PATIENCE } from './support/patience.ts'
import { makeProgram } from './support/program.ts'
import { makeFolder } from './support/repos.ts'

const run = promisify(execFile)

/**
 * Without an argument it prints a fixed text encrypted, in base64; with one it decrypts that
 * argument. So two runs show whether a secret outlives its process. The "ü" checks that more than
 * ASCII survives. A storage that has an open must finish it before it is used.
 */
const storing = `
  import { secureStorage } from './src/platform/secureStorage.ts'
  const [given] = process.argv.slice(2)
  const use = () => {
    if (!secureStorage.isEncryptionAvailable()) console.log('unavailable')
    else if (given) console.log(secureStorage.decryptString(Buffer.from(given, 'base64')))
    else console.log(secureStorage.encryptString('schlüssel').toString('base64'))
  }
  if (secureStorage.open) secureStorage.open().then(use)
  else use()`

test.runIf(process.platform === 'linux')('secrets outlive the process in the keychain, and need one', async () => {
  const { path, env } = await makeProgram(storing)
  const home = makeFolder()
  // Keeps the program away from the keyring and session bus of whoever runs the test. No bus can
  // be reached at this address, so the first run finds no keychain.
  const own = { ...env, HOME: home, XDG_DATA_HOME: home, XDG_RUNTIME_DIR: home, DBUS_SESSION_BUS_ADDRESS: 'none:' }
  const { stdout: without } = await run(process.execPath, [path], { env: own })
  expect(without.trim()).toBe('unavailable')

  // sh takes the first argument after the script as $0 and the next as $1, here Node and the
  // program. It runs three times: to encrypt, to decrypt, and to decrypt a secret with one
  // character put in front, which must fail. The daemon's own output goes to a file, so that
  // stdout holds just the three lines read below.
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

test('on a Mac secrets outlive the process in its keychain, and the key is no argument of a program', async () => {
  const { path, env } = await makeProgram(storing)
  // Loaded with -r before the program, so that its modules already see a Mac when they choose
  // their storage. That lets the test run on other systems, too.
  const home = makeFolder({ 'mac.cjs': "Object.defineProperty(process, 'platform', { value: 'darwin' })" })
  const own = { ...env, TEST_DESKTOP: home }
  const store = async (...args: readonly string[]): Promise<string> =>
    (await run(process.execPath, ['-r', join(home, 'mac.cjs'), path, ...args], { env: own })).stdout.trim()

  const secret = await store()
  // A new process reads what the last one wrote, so the key must have come from the keychain
  // entry.
  expect(await store(secret)).toBe('schlüssel')
  const entry = readFileSync(join(home, 'entry'), 'utf8').trim()
  // 32 bytes in base64: 11 groups of 4 characters make 44.
  expect(entry).toHaveLength(44)
  // Other processes can see the arguments of a program, so the key must not be among them.
  expect(readFileSync(join(home, 'arguments'), 'utf8')).not.toContain(entry)
  writeFileSync(join(home, 'refused'), '')
  expect(await store(secret)).toBe('unavailable')
  // A refusal must not lead to a new key, as that would make all secrets stored before unreadable.
  expect(readFileSync(join(home, 'entry'), 'utf8').trim()).toBe(entry)
})

test('a locked keychain of a Mac holds up nothing, and who refuses is asked again only for what they press', async () => {
  const home = makeFolder()
  // The module is loaded with require because an import would be hoisted above the line that
  // changes the platform.
  const { path, env } = await makeProgram(`
    import { existsSync, writeFileSync } from 'node:fs'
    Object.defineProperty(process, 'platform', { value: 'darwin' })
    const { secureStorage } = require('./src/platform/secureStorage.ts')
    const say = (text) => console.log(text, secureStorage.isEncryptionAvailable())
    const main = async () => {
      say('closed')
      const opened = Promise.all([secureStorage.open(), secureStorage.open(true)])
      say('asked')
      // The prompt stays open until this process has answered, which it only can while nothing holds it up.
      writeFileSync('answer', '')
      await opened
      await secureStorage.open()
      say('refused')
      writeFileSync('unlocked', '')
      await secureStorage.open(true)
      say('pressed')
    }
    main()`)
  // Notes each call, then blocks until the program has written "answer". It refuses as long as
  // "unlocked" is missing and prints a key afterwards.
  const security = `#!/bin/sh
    echo asked >> prompts
    until [ -e answer ]; do sleep 0.02; done
    if [ -e unlocked ]; then head -c 32 /dev/zero | base64; exit; fi
    echo 'security: SecKeychainItemCopyContent: User canceled the operation.' >&2
    exit 128`
  writeFileSync(join(home, 'security'), security, { mode: 0o700 })
  // The folder comes first in PATH, so "security" means the script above. As the program also runs
  // there, both find the same files by their bare names.
  const own = { ...env, PATH: `${home}:${process.env['PATH']}` }
  const { stdout } = await run(process.execPath, [path], { cwd: home, env: own })
  expect(stdout.trim().split('\n')).toEqual(['closed false', 'asked false', 'refused false', 'pressed true'])
  // Two prompts for four calls of open: the first two share one, the plain call after the refusal
  // asks nothing, and open(true) asks again.
  expect(readFileSync(join(home, 'prompts'), 'utf8')).toBe('asked\nasked\n')
})

test('each successor starts when the application has cleaned up, below the first process, and is ended with it', async () => {
  const log = join(makeFolder(), 'log')
  // The program reads the log before it first writes to it, so the file has to exist.
  appendFileSync(log, '')
  const { path, env } = await makeProgram(`
    import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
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
  // Splitting the log at "started" gives 1, 2 and 3 parts in the three processes, so the first two
  // relaunch and the third stays. Both successors name the first process as their parent, not one
  // another. Although quit is called twice, each cleans up once, and the next starts after that.
  const twice = `started cleaned started below ${child.pid} cleaned started below ${child.pid} `
  await vi.waitUntil(() => readFileSync(log, 'utf8') === twice, PATIENCE)
  child.kill('SIGTERM')
  // Code 0 without a signal: the first process handles SIGTERM itself and outlasts the cleanup of
  // its successor, whose last word is already in the log.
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
  // run rejects on any exit code but 0, so getting here already shows that neither error ended the
  // process.
  const { stdout, stderr } = await run(process.execPath, [path], { env })
  expect(stdout).toBe('still here\n')
  expect(stderr).toMatch(/late answer[^]*broken listener/)
})
