/** What a task says that found none of the agents that could do it. Nothing else is worth telling of such a run. */
export const NO_AGENT_TOOL =
  'No agent tool is installed. Install Claude Code, Codex, Antigravity or Cursor Agent, log in, and start the task again.'
