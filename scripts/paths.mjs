import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

export const packages = join(root, 'node_modules')

/** The packages that were there, while others are installed. */
export const earlierPackages = join(root, 'dist/packages')

export const builds = join(root, 'dist/builds')

export const runningNotes = join(root, 'dist/running')

/** Locked by whoever sees to packages, tools or a build. */
export const preparing = join(root, 'dist/preparing')
