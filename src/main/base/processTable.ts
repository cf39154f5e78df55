/**
 * Arguments with which `ps` lists all processes, one column after the other and without a heading, on Linux and on macOS.
 * There a "=" can take everything behind it for the heading of its column, commas too, and lines end after 79 characters
 * unless they are asked for whole.
 */
export function processTableArgs(...columns: readonly string[]): readonly string[] {
  return ['-A', '-ww', ...columns.flatMap((column) => ['-o', `${column}=`])]
}
