/** For work that tells of its own failures, where nobody waits for its end. */
export function inBackground(work: Promise<unknown>): void {
  work.catch((error: unknown) => console.error(error))
}
