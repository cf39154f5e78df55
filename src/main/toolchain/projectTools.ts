import { agentEnv, type Env } from '../base/env.ts'
import { withOwnCargo } from './cargo.ts'
import { withOwnDuneRoot } from './duneRoot.ts'
import { withCheckoutGems } from './gems.ts'
import { withGitCalls } from './gitCalls.ts'
import { withOwnGoWorkspace } from './goWorkspace.ts'
import { withEnvironmentInWorktree, withOwnPythonSources, withProjectPython } from './python.ts'
import { type RubyToolchain, withProjectRuby } from './ruby.ts'
import { withOwnPlaces } from './ownPlaces.ts'

/** The environment for whatever runs in the folder by itself, with the tools as the project there needs them. */
export function withProjectTools(folder: string, env: Env): RubyToolchain {
  return withToolsFor(folder, withProjectPython(folder, env))
}

/**
 * A fresh one for an agent that works in the folder, and for the commands it runs there. It is not lent the user's Python
 * environment: agents install things.
 */
export function agentProjectEnv(folder: string): Env {
  return withToolsFor(folder, agentEnv()).env
}

/** In this order. */
const PREPARATIONS = [
  withOwnPlaces,
  withOwnCargo,
  withOwnDuneRoot,
  withOwnGoWorkspace,
  withEnvironmentInWorktree,
  withOwnPythonSources,
  withCheckoutGems,
  withGitCalls,
]

function withToolsFor(folder: string, env: Env): RubyToolchain {
  return withProjectRuby(
    folder,
    PREPARATIONS.reduce((prepared, prepare) => prepare(folder, prepared), env),
  )
}
