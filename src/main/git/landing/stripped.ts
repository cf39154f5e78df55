import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256 } from '../../base/digest.ts'
import { makePrivateTemp, removePrivateTemp } from '../../base/privateTemp.ts'
import { filteredFiles } from '../filters.ts'
import { gitWithoutHooks as git } from '../run.ts'
import { interruptedLanding } from './note.ts'
import { placesToKeep } from './originals.ts'

/**
 * Files that a landing has replaced and git can't give back: it could join nothing of them, or a filter stores only a part, such
 * as a notebook without its results. By path, where the whole file lies until the landing is forgotten.
 */
export async function strippedOriginals(repo: string): Promise<ReadonlyMap<string, string>> {
  const { trees: [from] = [], unjoined = [] } = interruptedLanding(repo) ?? {}
  const replaced = new Map([...placesToKeep(repo)].filter(([, copy]) => existsSync(copy)))
  const stripped = new Map([...replaced].filter(([path]) => unjoined.includes(path)))
  const others = [...replaced.keys()].filter((path) => !stripped.has(path))
  const paths = from === undefined ? [] : await filteredFiles(repo, others)
  if (paths.length === 0) return stripped
  const folder = makePrivateTemp('filtered')
  try {
    const env = { GIT_INDEX_FILE: join(folder, 'index') }
    await git(repo, ['read-tree', from!], { env })
    const write = ['checkout-index', `--prefix=${folder}/files/`, '-z', '--stdin']
    // A filter that fails gives nothing back.
    await git(repo, write, { env, input: paths.join('\0') }).catch(() => undefined)
    for (const path of paths) {
      const [given, original] = [join(folder, 'files', path), replaced.get(path)!]
      const isAlike = existsSync(given) && statSync(given).size === statSync(original).size
      if (!isAlike || (await fileSha256(given)) !== (await fileSha256(original))) stripped.set(path, original)
    }
    return stripped
  } finally {
    removePrivateTemp(folder)
  }
}
