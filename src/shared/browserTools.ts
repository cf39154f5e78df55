/** Names the private folder that takes the browser tools' screenshots. */
export const BROWSER_TOOLS_OUTPUT_DIR_ENV = 'KIVO_BROWSER_OUTPUT_DIR'

/** Names the browser to use in place of one that is found. */
export const BROWSER_TOOLS_EXECUTABLE_ENV = 'KIVO_BROWSER_EXECUTABLE_PATH'

/** The program of a browser that the user has named. On a Mac an application is a folder, and people name that. */
export function browserProgram(chosen: string): string {
  const [, application, name] = /^(.*?([^/]+)\.app)\/*$/.exec(chosen) ?? []
  return name === undefined ? chosen : `${application}/Contents/MacOS/${name}`
}
