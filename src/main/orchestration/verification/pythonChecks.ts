/*
 * Chooses the checks of a Python project from the files in its worktree. Without a marker file
 * there are none; otherwise pytest runs if the configuration mentions it, and changed sources are
 * compiled if they can be named safely in a command.
 */
import { isAbsolute, resolve } from 'node:path'
import { inside } from '../../base/paths.ts'
import { shellQuote } from '../../base/shellQuote.ts'
import { has, read } from './markers.ts'

const MARKERS = ['pyproject.toml', 'setup.py', 'requirements.txt', 'pytest.ini', 'tox.ini', 'setup.cfg']
const CONFIGURATION = ['pyproject.toml', 'setup.py', 'setup.cfg', 'tox.ini', 'requirements.txt']

const PYTEST_SECTION_RE = /^\s*\[(?:tool\.pytest|tool\.pytest\.ini_options|tool:pytest|pytest)\]\s*$/m
/** A requirement such as "pytest>=7", but not "pytest-cov". */
const PYTEST_REQUIREMENT_RE = /(?:^|[\s"'[,])pytest(?:$|[\s"'\],;=<>!~[])/m

/** The tests when pytest is set up, and whether the changed files compile at all. */
export function pythonChecks(worktree: string, changedFiles: readonly string[]): readonly string[] {
  if (!MARKERS.some((marker) => has(worktree, marker))) return []
  const sources = changedFiles.filter((path) => path.endsWith('.py') && isCheckable(worktree, path))
  // The leading "./" keeps a file such as "-q.py" from being read as an option, and quoting keeps
  // spaces in one argument.
  return [
    ...(usesPytest(worktree) ? ['python3 -m pytest -q'] : []),
    ...(sources.length > 0
      ? [`python3 -m py_compile ${sources.map((path) => shellQuote(`./${path}`)).join(' ')}`]
      : []),
  ]
}

function usesPytest(worktree: string): boolean {
  if (has(worktree, 'pytest.ini')) return true
  // Lines that are wholly comments go first, so "# pytest" in `requirements.txt` doesn't count as
  // a requirement.
  const configuration = CONFIGURATION.map((file) => read(worktree, file))
    .join('\n')
    .replaceAll(/^\s*#.*$/gm, '')
  return PYTEST_SECTION_RE.test(configuration) || PYTEST_REQUIREMENT_RE.test(configuration)
}

function isCheckable(worktree: string, path: string): boolean {
  // oxlint-disable-next-line no-control-regex
  const plain = !isAbsolute(path) && !/[\u0000-\u001f\u007f]/.test(path)
  // A path such as "../a.py" resolves to a place outside the worktree and is dropped.
  return plain && inside(worktree, resolve(worktree, path)) && has(worktree, path)
}
