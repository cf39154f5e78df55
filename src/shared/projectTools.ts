/** The built-in server that lets agents look at the project. */
export const PROJECT_TOOLS_SERVER = 'kivo_project'

/** Names the private file that tells the server what it may show. */
export const PROJECT_TOOLS_CONTEXT_ENV = 'KIVO_PROJECT_TOOLS_CONTEXT'
