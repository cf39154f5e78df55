import { realpathSync } from 'node:fs'

/** Every link followed, in the spelling on disk; undefined where nothing is. */
export function realPath(path: string): string | undefined {
  try {
    return realpathSync.native(path)
  } catch {
    return undefined
  }
}
