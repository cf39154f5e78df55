import { resolve } from 'node:path'
import { analyzeCommand } from './commands.ts'
import type { GuardContext } from './context.ts'
import { entryBelow, REGENERABLE_DIRS, within, type CommandTarget } from './targets.ts'
import { isKivoPrivateTempName } from './tempRoots.ts'
import { denyFailure, refuse, type GuardVerdict } from './verdict.ts'

/** Judges a command line by the texts of its paths alone: nothing is looked up, and links are not followed. */
export function classifyCommand(command: string, context: GuardContext, cwd: string): GuardVerdict {
  const analysis = analyzeCommand(command, context, cwd)
  if (!analysis.allow) return analysis
  try {
    for (const target of analysis.paths) checkTarget(target, context)
    return { allow: true }
  } catch (error) {
    return denyFailure(error, 'Command path validation failed')
  }
}

function checkTarget({ path: written, cwd, kind }: CommandTarget, context: GuardContext): void {
  const path = resolve(cwd, written)
  const forbidden = normal(context.forbiddenRoots)
  if (kind === 'read') {
    // A search and a wildcard reach what lies below the folder that they name.
    if (forbidden.some((place) => within(place, path) || within(path, place))) refuse('Private run path')
    return
  }
  const inProject = normal(context.roots).some((root) => within(root, path))
  if (!inProject) checkScratch(path, kind, context)
  const segments = path.split('/')
  // Disks of macOS ignore letter case.
  if (segments.some((segment) => segment.toLowerCase() === '.git')) refuse('Git metadata is private')
  const isBlocked = (place: string): boolean => within(place, path) || (kind !== 'cwd' && within(path, place))
  if ([...forbidden, ...normal(context.uncoveredPaths)].some(isBlocked)) refuse('Private or uncovered write path')
  if (kind === 'cwd' || !inProject) return
  const covered =
    ((kind === 'delete' || kind === 'cache') && segments.some((segment) => REGENERABLE_DIRS.includes(segment))) ||
    context.looseSnapshot ||
    normal(context.repos).some((repository) => within(repository, path))
  if (!covered) refuse('Path has no snapshot coverage')
}

function checkScratch(path: string, kind: CommandTarget['kind'], context: GuardContext): void {
  const temp = normal(context.tempRoots ?? [])
  if (!temp.some((root) => within(root, path) && (kind === 'cwd' || path !== root))) {
    refuse('Write outside guarded roots')
  }
  if (kind !== 'cwd') {
    if (temp.some((root) => within(path, root))) refuse('Cannot replace a system temp directory')
    if (normal([...context.roots, ...context.repos]).some((root) => within(path, root))) {
      refuse('Cannot replace a guarded root')
    }
  }
  if (temp.some((root) => isKivoPrivateTempName(entryBelow(root, path)))) refuse('kIVO private temp data')
}

function normal(paths: readonly string[]): readonly string[] {
  return paths.map((path) => resolve(path))
}
