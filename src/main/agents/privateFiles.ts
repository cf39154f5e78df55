/** The private files of one run. They go in the reverse order of their making, each once. */
export interface PrivateFiles {
  readonly add: (remove: () => void) => void
  /** What can't be removed keeps nothing else from going. */
  readonly removeAll: (failed?: (error: unknown) => void) => void
}

/** Of runs that have not ended. The application may end before them. */
const openFiles = new Set<PrivateFiles>()
process.once('exit', () => {
  for (const files of openFiles) files.removeAll()
})

export function privateFiles(): PrivateFiles {
  const removals: (() => void)[] = []
  const files: PrivateFiles = {
    add: (remove) => {
      removals.push(remove)
      openFiles.add(files)
    },
    removeAll: (failed = report) => {
      openFiles.delete(files)
      for (let remove = removals.pop(); remove; remove = removals.pop()) {
        try {
          remove()
        } catch (error) {
          failed(error)
        }
      }
    },
  }
  return files
}

function report(error: unknown): void {
  console.error('Could not remove private files of an agent run', error)
}
