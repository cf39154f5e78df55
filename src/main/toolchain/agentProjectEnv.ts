import { agentEnv, type Env } from '../base/env.ts'
import { withOwnGoWorkspace } from './goWorkspace.ts'
import { withProjectRuby } from './ruby.ts'

/** A fresh environment for an agent that works in the folder, and for the commands it runs there. */
export function agentProjectEnv(folder: string): Env {
  return withProjectRuby(folder, withOwnGoWorkspace(folder, agentEnv())).env
}
