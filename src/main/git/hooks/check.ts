import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { fileSha256 } from '../../base/digest.ts'
import { isProgram } from '../../base/findProgram.ts'
import { shellQuote } from '../../base/shellQuote.ts'
import type { Listing } from '../listedChanges.ts'
import { OWN_FILES } from '../ownFiles.ts'
import { resolveGitDir } from '../run.ts'
import { hooksFolder } from './folder.ts'

// The programs that git starts by itself when it commits or pushes.

const HOOKS = {
  commit: ['pre-commit', 'prepare-commit-msg', 'commit-msg', 'post-commit', 'reference-transaction'],
  push: ['pre-push', 'reference-transaction'],
} as const

export interface Hook {
  readonly name: string
  readonly sha256: string
}

/** What git would start now. Some programs that manage hooks keep the user's own beside their folder, by the same name. */
export async function hooksFor(repo: string, step: keyof typeof HOOKS): Promise<readonly Hook[]> {
  const folder = await hooksFolder(repo)
  const started = HOOKS[step].filter((name) => isProgram(join(folder, name)))
  const files = started.flatMap((name) => [join(folder, name), join(dirname(folder), name)])
  const found = await Promise.all(files.map(async (file) => fileSha256(file).catch(() => undefined)))
  return files.flatMap((file, at) => (found[at] === undefined ? [] : [{ name: basename(file), sha256: found[at] }]))
}

/** A line of what is about to happen that was not approved makes git give up, before it starts the user's own hook. */
const CHECKS = {
  'pre-commit': (listing: Listing) => `
{ git symbolic-ref -q HEAD${listing.map((args) => `; git ${args.map(shellQuote).join(' ')}`).join('')}; } | cmp -s - "$0.approved" || {
  echo 'A listed file or the branch has changed at this very moment. Nothing was committed. Request a new approval.' >&2
  exit 1
}`,
  'pre-push': () => `
cat > "$0.updates"
while read -r from source target old; do
  grep -qxF "$source $target $old" "$0.approved" || {
    echo 'The branch or the remote has changed at this very moment. Nothing was pushed. Request a new approval.' >&2
    exit 1
  }
done < "$0.updates"
exec < "$0.updates"`,
} as const

/**
 * Gives `fn` the environment in which git looks once more whether it does what was approved. Only git itself knows what it
 * takes in, for others may save, commit and push until then.
 */
export async function withHookCheck<T>(
  repo: string,
  hook: keyof typeof CHECKS,
  approved: string | undefined,
  fn: (env: Readonly<Record<string, string>>) => Promise<T>,
  listing: Listing = [],
): Promise<T> {
  if (approved === undefined) return fn({})
  const original = await hooksFolder(repo)
  // Temporary folders may hold no programs.
  const folder = join(resolveGitDir(repo), OWN_FILES.hookCheck)
  // The user may have started kIVO with some settings as well.
  const at = Number(process.env['GIT_CONFIG_COUNT'] ?? 0)
  try {
    rmSync(folder, { recursive: true, force: true })
    mkdirSync(folder, { mode: 0o700 })
    const names = existsSync(original) ? readdirSync(original) : []
    const own = names.filter((name) => !name.endsWith('.sample') && isProgram(join(original, name)))
    for (const name of new Set([hook, ...own])) {
      const check = name === hook ? CHECKS[hook](listing) : ''
      // Hooks may commit as well, and those of some programs renew themselves in the folder that git names.
      const goOn = `export GIT_CONFIG_COUNT=${at}\nexec ${shellQuote(join(original, name))} "$@"`
      writeFileSync(join(folder, name), `#!/bin/sh${check}\n${own.includes(name) ? goOn : ''}\n`, { mode: 0o700 })
    }
    writeFileSync(join(folder, `${hook}.approved`), approved)
    // Git hands its settings on to the submodules that it pushes as well, and those have hooks of their own.
    const settings = join(folder, 'settings')
    writeFileSync(settings, `[core]\nhooksPath = ${JSON.stringify(folder)}\n`)
    const condition = resolveGitDir(repo).replace(/[\\*?[]/g, '\\$&')
    return await fn({
      GIT_CONFIG_COUNT: String(at + 1),
      [`GIT_CONFIG_KEY_${at}`]: `includeIf.gitdir:${condition}.path`,
      [`GIT_CONFIG_VALUE_${at}`]: settings,
    })
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
