/** Parts the groups of a menu. */
export function MenuLine() {
  return <hr className="-mx-1 my-1 border-line" />
}
