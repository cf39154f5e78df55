import type { Env } from '../base/env.ts'

/**
 * Variables for the environment of a guarded agent: its git takes no ordinary folder for a bare repository, whose
 * settings the agent could have written and git would run. In one variable, for some tools pass on no names with "KEY".
 */
export function guardedGitEnv(env: Env = process.env): { readonly GIT_CONFIG_PARAMETERS: string } {
  const given = env['GIT_CONFIG_PARAMETERS']
  return { GIT_CONFIG_PARAMETERS: `${given ? `${given} ` : ''}'safe.bareRepository=explicit'` }
}
