import { delimiter } from 'node:path'

/** What a user may have set for npm; npm itself sets all the other npm_config_ variables for its scripts. */
const USER_SETTINGS = /^npm_config_(.*registry|.*proxy|ca|cafile|cert|key|strict_ssl|.*_auth.*)$/i

/**
 * Removes what npm has added to the environment for its script.
 * It must not reach the core, nor the terminals and agents that the core starts.
 */
export function leaveNpm() {
  // Volta marks what it starts, npm too, and its programs pass over the versions that a project has pinned when they see it.
  delete process.env._VOLTA_TOOL_RECURSION
  for (const [name, value] of Object.entries(process.env)) {
    const npms = /^(npm_.*|INIT_CWD|NODE|COLOR)$/i.test(name)
    if (npms && !(value && USER_SETTINGS.test(name))) delete process.env[name]
  }
  // npm has put node_modules/.bin of every folder up to the root before the user's folders, and last its own.
  const folders = (process.env.PATH ?? '').split(delimiter)
  const last = folders.findLastIndex((folder) => folder.endsWith('node-gyp-bin'))
  const own = folders.filter((folder, index) => index > last || !/(node_modules\/\.bin|node-gyp-bin)$/.test(folder))
  process.env.PATH = own.join(delimiter)
}
