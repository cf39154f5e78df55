/** What a task or a chat says that found none of the agents that could do it. Nothing else is worth telling then. */
export const NO_AGENT_TOOL =
  'No agent tool is installed. Install Claude Code, Codex, Antigravity or Cursor Agent, log in, and try again.'
