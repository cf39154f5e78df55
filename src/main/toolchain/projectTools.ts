import { agentEnv, type Env } from '../base/env.ts'
import { withOwnGoWorkspace } from './goWorkspace.ts'
import { type RubyToolchain, withProjectRuby } from './ruby.ts'

/** The environment for whatever runs in the folder by itself, with the tools as the project there needs them. */
export function withProjectTools(folder: string, env: Env): RubyToolchain {
  return withProjectRuby(folder, withOwnGoWorkspace(folder, env))
}

/** A fresh one for an agent that works in the folder, and for the commands it runs there. */
export function agentProjectEnv(folder: string): Env {
  return withProjectTools(folder, agentEnv()).env
}
