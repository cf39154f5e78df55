import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { checks } from '../../../../../tests/support/beside.ts'
import { makeRepo, makeWorktree, type TestRepo } from '../../../../../tests/support/repos.ts'
import { besideRepository } from '../besideRepository.ts'

const run = (cwd: string, command: string): string => execFileSync('sh', ['-c', command], { cwd, encoding: 'utf8' })

/** Has a hook, and another that is a link to a file of the project. */
function makeUser(): TestRepo {
  const repo = makeRepo({ 'checks/push': 'old\n' })
  run(repo.path, 'cd .git/hooks; rm *; echo old > pre-commit; chmod +x pre-commit; ln -s ../../checks/push pre-push')
  return repo
}

const stateOf = ({ path }: TestRepo): string =>
  run(path, 'cd .git/hooks; ls -l | cut -c1-10; grep "" * ../../checks/*; readlink *; git config core.hooksPath; true')

/** A worker's commands, and what they do where the tool isn't there. Gives what the user is told. */
async function work(user: TestRepo, command: string, done: () => void): Promise<string> {
  const notes: string[] = []
  const tell = (text: string): void => void notes.push(text)
  const worktree = user.path + '/.kivo/worktrees/work-abcde'
  await besideRepository({ ...checks(worktree), filesStay: true, commands: () => [command], tell }, async () => done())
  return notes.join('\n')
}

const HOOKS = '$(git rev-parse --git-common-dir)/hooks'

test.each<[string, string?]>([
  [`cat > "${HOOKS}/pre-commit" <<'EOF'\nnpm test\nEOF`],
  [`echo x | tee $(git rev-parse --git-path hooks/commit-msg) > /dev/null; rm ${HOOKS}/pre-commit`],
  [`echo x > commit-msg; cp commit-msg ${HOOKS}/; mv ${HOOKS}/pre-push ${HOOKS}/pre-push.old`],
  [`ln -sf ../../checks/push ${HOOKS}/pre-commit; ln -sf "$PWD/x" ${HOOKS}/pre-push`],
  ['edit update /home/.git/hooks/pre-commit, add /home/.git/hooks/commit-msg', 'echo x | tee pre-commit > commit-msg'],
  ['npx lefthook install', 'mv pre-commit pre-commit.old; echo "call_lefthook run" | tee pre-commit > commit-msg'],
  ['git lfs install --local', 'echo "git lfs post-merge" > post-merge'],
  ['npx husky', 'cd -; mkdir -p .husky/_; echo x > .husky/_/pre-commit; git config core.hooksPath .husky/_'],
])('the user’s hooks are as they were after a worker’s %s', async (command, done) => {
  const user = makeUser()
  const before = stateOf(user)
  const { path } = makeWorktree(user)
  await work(user, command, () => void run(path, done === undefined ? command : `cd ${HOOKS}; ${done}`))
  expect(stateOf(user)).toBe(before)
})

const LOOKS = `cat .git/hooks/pre-commit > /dev/null; ls -l ${HOOKS}/pre-push; npm install && cat .husky/pre-commit
grep -rn "pre-commit install" .; cp ${HOOKS}/pre-commit /tmp/x; echo x > .githooks/pre-commit
git commit -m "Explain hooks; pre-commit install writes > .git/hooks/pre-commit"`

test.each([
  ['echo new > .git/hooks/pre-commit', 'pre-commit was replaced'],
  ['echo "node dist/cli.js" > .git/hooks/commit-msg', 'commit-msg was set up'],
  ['rm .git/hooks/pre-commit', 'pre-commit was removed'],
  ['ln -sf ../../checks/push .git/hooks/pre-commit', 'pre-commit was replaced'],
  ['cd .git/hooks; mv pre-commit pre-commit.legacy; echo "# by pre-commit" > pre-commit', 'pre-commit was replaced'],
  [
    'mkdir .husky; echo x > .husky/pre-commit; git config core.hooksPath .husky',
    'core.hookspath (nothing before, then ".husky")',
  ],
])('a hook is the user’s, though a worker has looked at it: %s', async (command, told) => {
  const user = makeUser()
  makeWorktree(user).write({ 'dist/cli.js': '', '.husky/pre-push': '' })
  let left = ''
  const notes = await work(user, LOOKS, () => {
    run(user.path, command)
    left = stateOf(user)
  })
  expect(stateOf(user)).toBe(left)
  expect(notes).toContain(told)
})
