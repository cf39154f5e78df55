/** Not built yet. */
export function ProjectSettingsSheet() {
  return null
}
