/*
 * Turns a chosen Ruby into the environment for commands. Entries of PATH in rvm's Rubies and gems
 * are dropped first; then the gem variables are set for an rvm Ruby or cleared of rvm's for
 * another one, and the chosen Ruby's folders go in front. Both helpers change the copy they are
 * given and return those folders.
 */
import { basename, dirname, join } from 'node:path'
import type { Env } from '../base/env.ts'
import { inside } from '../base/paths.ts'
import { realPath } from '../base/realPath.ts'
import type { ResolvedRuby } from './rubyInstallations.ts'

/** The environment with the chosen Ruby first on PATH and nothing left that points into another one of rvm's. */
export function buildRubyEnv(env: Env, ruby: ResolvedRuby, rvmRoot: string): Env {
  // PATH may name rvm's folder by its link or by its real place, so both forms are compared.
  const roots = [...new Set([rvmRoot, realPath(rvmRoot) ?? rvmRoot])]
  const result: Env = { ...env }
  const path = segments(env['PATH']).filter((entry) => !isRvmRuby(entry, roots))
  const own = ruby.manager === 'rvm' ? useRvm(result, ruby) : leaveRvm(result, ruby, roots)
  // A Set keeps the first of equal entries, so a folder that was further back moves to the front.
  result['PATH'] = [...new Set([...own, ...path])].join(':')
  return result
}

/** Sets the gem folders of an rvm Ruby and gives the folders for PATH. */
function useRvm(env: Env, ruby: ResolvedRuby): readonly string[] {
  const name = basename(ruby.path)
  // From .rvm/rubies/ruby-3.3.0 two steps up lead to .rvm, and so to .rvm/gems.
  const gems = join(dirname(dirname(ruby.path)), 'gems')
  // The default gemset has no "@" folder of its own here: its gems lie in gems/ruby-3.3.0.
  const gemset = ruby.gemset === 'default' ? undefined : ruby.gemset
  const global = join(gems, `${name}@global`)
  const home = gemset === undefined ? join(gems, name) : join(gems, `${name}@${gemset}`)
  env['GEM_HOME'] = home
  // With the gemset "global" both folders are the same and it is listed once.
  env['GEM_PATH'] = home === global ? global : `${home}:${global}`
  env['MY_RUBY_HOME'] = ruby.path
  env['RUBY_VERSION'] = name
  return [join(home, 'bin'), join(global, 'bin'), join(ruby.path, 'bin')]
}

function leaveRvm(env: Env, ruby: ResolvedRuby, roots: readonly string[]): readonly string[] {
  if (env['GEM_HOME'] && isRvm(env['GEM_HOME'], roots)) delete env['GEM_HOME']
  const gemPath = segments(env['GEM_PATH']).filter((entry) => !isRvm(entry, roots))
  if (gemPath.length > 0) env['GEM_PATH'] = gemPath.join(':')
  else delete env['GEM_PATH']
  // RUBY_VERSION holds no path to judge by, so it goes together with MY_RUBY_HOME.
  if (env['MY_RUBY_HOME'] && isRvm(env['MY_RUBY_HOME'], roots)) {
    delete env['MY_RUBY_HOME']
    delete env['RUBY_VERSION']
  }
  return [join(ruby.path, 'bin')]
}

/**
 * Wider than isRvmRuby: anything below rvm's root counts, and so does any path with a folder named
 * .rvm.
 */
function isRvm(path: string, roots: readonly string[]): boolean {
  return [path, realPath(path) ?? path].some(
    (form) => roots.some((root) => inside(root, form)) || form.split('/').includes('.rvm'),
  )
}

/** rvm's folders of Rubies and gems; its own programs may stay. */
function isRvmRuby(path: string, roots: readonly string[]): boolean {
  return [path, realPath(path) ?? path].some(
    (form) =>
      roots.some((root) => inside(join(root, 'rubies'), form) || inside(join(root, 'gems'), form)) ||
      /(^|\/)\.rvm\/(rubies|gems)(\/|$)/.test(form),
  )
}

function segments(value: string | undefined): readonly string[] {
  return (value ?? '').split(':').filter((entry) => entry !== '')
}
