export type RequestedProfile = { readonly inline: string } | { readonly file: string }

type SandboxCall =
  | {
      readonly ok: true
      readonly profile: RequestedProfile
      /** "-D", "name=value", and so on. */
      readonly defines: readonly string[]
      readonly command: readonly string[]
    }
  | { readonly ok: false; readonly exitCode: number; readonly stderr: string }

const USAGE = `Usage: sandbox-exec [options] command [args]
Options:
  -f profile-file     Read profile from file.
  -n profile-name     Use pre-defined profile.
  -p profile-string   Specify profile on the command line.
  -D key=value        Define a profile parameter.
Exactly one of -f, -n, -p must be specified.
`

/** Reads the arguments as the tool does, but takes no pre-defined profile: we could not tell what it allows. */
export function parseSandboxExecArgs(argv0: string, args: readonly string[]): SandboxCall {
  const refuse = (message = ''): SandboxCall => ({ ok: false, exitCode: 64, stderr: message + USAGE })
  const profiles: RequestedProfile[] = []
  const defines: string[] = []
  let next = 0
  for (; next < args.length; next += 1) {
    const arg = args[next]!
    if (arg === '--') {
      next += 1
      break
    }
    if (!arg.startsWith('-') || arg === '-') break
    const letter = String.fromCodePoint(arg.codePointAt(1)!)
    if (!'fnpD'.includes(letter)) return refuse(`${argv0}: illegal option -- ${letter}\n`)
    if (arg.length === 2) next += 1
    const value = arg.slice(2) || args[next]
    if (value === undefined) return refuse(`${argv0}: option requires an argument -- ${letter}\n`)
    if (letter === 'n') return refuse()
    if (letter === 'D') {
      if (!/^[^=]+=/.test(value)) return refuse()
      defines.push('-D', value)
    } else {
      profiles.push(letter === 'p' ? { inline: value } : { file: value })
    }
  }
  const command = args.slice(next)
  const [profile] = profiles
  if (profile === undefined || profiles.length > 1 || command.length === 0) return refuse()
  return { ok: true, profile, defines, command }
}
