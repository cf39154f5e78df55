import { dirname, relative, resolve } from 'node:path'
import { canonicalPath } from '../../../base/paths.ts'
import { shellQuote } from '../../../base/shellQuote.ts'
import { findAbove } from '../../../toolchain/goWorkspace.ts'

// Some programs generate code among the installed packages. A worktree has none: they find the user's further up, or through links, and
// what a task generates would be the user's from then on. So before one of them runs in a worktree, that gets copies of all packages.

export const GENERATORS: readonly string[] = ['prisma', 'zenstack']
/** "prisma migrate dev", "prisma db push" */
const GENERATING = ['generate', 'dev', 'reset', 'push']

/** Lies in a "node_modules" folder that was made of links, and says who uses it. Such a folder doesn't count as installed. */
export const LINKED_DEPENDENCIES_MARKER = '.kivo-verify-dependencies'

/** Copies on their way into such a folder. */
export const COPIES = '.kivo-copies'

/** APFS copies a folder in no time. */
const COPY = process.platform === 'darwin' ? 'cp -ac' : 'cp -a'

/**
 * Shell commands that give a worktree copies of the main checkout's packages wherever it has none. Several may run at once: the first one
 * replaces the scripts of all.
 */
export function copyPackages(repoPath: string, worktree: string): string {
  return `(
  repo=${shellQuote(canonicalPath(repoPath))}
  worktree=${shellQuote(canonicalPath(worktree))}
  lock=$worktree/node_modules/.kivo-copying
  mkdir -p "$worktree/node_modules" || exit 1
  until ln -s $$ "$lock" 2>/dev/null; do
    kill -0 "$(readlink "$lock")" 2>/dev/null || rm -f "$lock"
    sleep 0.1
  done
  if [ ! -f "$0" ] || grep -q ${COPIES} "$0"; then
    git -C "$worktree" -c core.quotePath=off ls-files -- '*package.json' | while read -r file; do
      folder=$(dirname "$file")/node_modules
      own=$worktree/$folder
      [ -d "$repo/$folder" ] && [ ! -L "$own" ] || continue
      [ -e "$own/${LINKED_DEPENDENCIES_MARKER}" ] || [ -z "$(ls "$own" 2>/dev/null)" ] || continue
      # What is moved below are never the user's own, also where theirs is a link.
      rm -rf "$own/${COPIES}" && mkdir -p "$own/${COPIES}" && ${COPY} "$repo/$folder/." "$own/${COPIES}" || exit 1
      find "$own" -mindepth 1 -maxdepth 1 ! -name '.kivo-cop*' -exec rm -rf {} +
      mv "$own/${COPIES}"/* "$own/${COPIES}"/.[!.]* "$own" 2>/dev/null
      rmdir "$own/${COPIES}" || exit 1
    done
  fi
  copied=$?
  rm -f "$lock"
  exit $copied
)`
}

/** Stands in the place of a generator, until that has been copied there with its package. */
export function withCopies(program: string, copy: string): string {
  const worktree = dirname(findAbove(dirname(copy), '.git') ?? copy)
  const repo = resolve(program, relative(copy, worktree))
  return `case " $* " in ${GENERATING.map((word) => `*" ${word} "*`).join('|')}) ;; *) exec ${shellQuote(program)} "$@" ;; esac
${copyPackages(repo, worktree)} || exit 1
grep -q ${COPIES} "$0" && exec ${shellQuote(program)} "$@"
exec "$0" "$@"`
}
