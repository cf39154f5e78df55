import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { basename, dirname } from 'node:path'

export interface FileFilter {
  readonly name: string
  /** Without the dot. */
  readonly extensions: readonly string[]
}

export interface MessageBox {
  readonly message: string
  readonly detail?: string
  /** What goes ahead. */
  readonly confirm: string
  /** What leaves everything as it is; also the default and the answer of a closed box. */
  readonly cancel: string
}

interface Outcome {
  readonly code: number | null
  readonly stdout: string
  readonly stderr: string
}

const mac = process.platform === 'darwin'

/** The system's own dialogs. Each resolves with null, or false, when the user cancels. */
export const dialogs = {
  openFolder: ({ title }: { readonly title: string }): Promise<string | null> =>
    mac
      ? chooseOnMac('choose folder with prompt (item 1 of argv)', [title])
      : choose(['--directory', `--title=${title}`]),

  openFile: ({ title, filter }: { readonly title: string; readonly filter: FileFilter }): Promise<string | null> =>
    mac
      ? chooseOnMac('choose file with prompt (item 1 of argv) of type (rest of argv)', [title, ...macTypes(filter)])
      : choose([`--title=${title}`, zenityFilter(filter)]),

  /** Asks before it gives the name of a file that exists. */
  saveFile: (options: {
    readonly title: string
    readonly defaultPath: string
    readonly filter: FileFilter
  }): Promise<string | null> =>
    mac
      ? chooseOnMac(
          'choose file name with prompt (item 1 of argv) default name (item 2 of argv) default location (POSIX file (item 3 of argv))',
          [options.title, basename(options.defaultPath), dirname(options.defaultPath)],
        )
      : choose([
          '--save',
          '--confirm-overwrite',
          `--title=${options.title}`,
          `--filename=${options.defaultPath}`,
          zenityFilter(options.filter),
        ]),

  /** Whether the user confirmed. */
  async messageBox({ message, detail = '', confirm, cancel }: MessageBox): Promise<boolean> {
    if (mac) {
      const box =
        'display alert (item 1 of argv) message (item 2 of argv) as warning buttons {item 4 of argv, item 3 of argv} default button (item 4 of argv) cancel button (item 4 of argv)'
      return (await osascript(box, [message, detail, confirm, cancel])) !== null
    }
    const text = detail === '' ? message : `${message}\n\n${detail}`
    const labels = [`--ok-label=${confirm}`, `--cancel-label=${cancel}`, '--default-cancel']
    return (await zenity(['--question', '--no-markup', '--title=kIVO', `--text=${text}`, ...labels])) !== null
  },

  async errorBox(message: string): Promise<void> {
    if (mac) await osascript('display alert "kIVO" message (item 1 of argv) as critical', [message])
    else await zenity(['--error', '--no-markup', '--title=kIVO', `--text=${message}`])
  },
}

async function choose(args: readonly string[]): Promise<string | null> {
  return (await zenity(['--file-selection', ...args])) || null
}

async function chooseOnMac(command: string, args: readonly string[]): Promise<string | null> {
  const path = await osascript(`POSIX path of (${command})`, args)
  if (path === null) return null
  // A folder's path ends in a slash here and nowhere else, and "ü" is two characters, which nobody types and git never prints.
  const chosen = path.replace(/(?<=.)\/$/, '')
  const usual = chosen.normalize('NFC')
  return (existsSync(usual) ? usual : chosen) || null
}

/** What macOS calls the files with these endings. */
const MAC_TYPES: Readonly<Record<string, string>> = {
  gz: 'org.gnu.gnu-zip-archive',
  tgz: 'org.gnu.gnu-zip-tar-archive',
}

function macTypes({ extensions }: FileFilter): readonly string[] {
  return [...extensions, ...extensions.flatMap((extension) => MAC_TYPES[extension] ?? [])]
}

function zenityFilter({ name, extensions }: FileFilter): string {
  return `--file-filter=${name} | ${extensions.map((extension) => `*.${extension}`).join(' ')}`
}

/** What the dialog printed, or null when the user cancelled. */
async function zenity(args: readonly string[]): Promise<string | null> {
  const { code, stdout, stderr } = await run('zenity', args)
  if (code === 0) return stdout
  if (code === 1 && !/cannot open display|unable to init/i.test(stderr)) return null
  throw new Error(
    `The system's dialog could not be shown: ${stderr.trim().split('\n').at(-1) || `zenity ended with ${code}`}`,
  )
}

async function osascript(command: string, args: readonly string[]): Promise<string | null> {
  // A dialog that can't come to the front is better than none.
  const script = ['on run argv', 'try', 'activate', 'end try', command, 'end run'].flatMap((line) => ['-e', line])
  const { code, stdout, stderr } = await run('osascript', [...script, ...args])
  if (code === 0) return stdout
  // -128 is the user's "Cancel".
  if (stderr.includes('(-128)')) return null
  throw new Error(`The system's dialog could not be shown: ${stderr.trim().split('\n').at(-1)}`)
}

function run(command: string, args: readonly string[]): Promise<Outcome> {
  return new Promise((resolve, reject) => {
    const child = execFile(command, args, (error, stdout, stderr) => {
      process.off('exit', close)
      if (error && typeof error.code === 'string') {
        const missing = error.code === 'ENOENT'
        reject(missing ? new Error(`Dialogs need the program "${command}". Install it and try again.`) : error)
        return
      }
      resolve({ code: child.exitCode, stdout: stdout.replace(/\n$/, ''), stderr })
    })
    // An open dialog must not outlive the application.
    const close = (): boolean => child.kill()
    process.once('exit', close)
  })
}
