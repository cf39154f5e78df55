/** The sentence of a failure, to show as it is. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
