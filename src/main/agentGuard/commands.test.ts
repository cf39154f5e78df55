/*
 * Feeds command lines as plain text to the analysis and compares what comes back; the commands
 * themselves never run. The first table lists lines that are allowed, with their targets in order,
 * and the second lists lines that are refused, with the exact reason. Both go through one helper
 * that turns an analysis into a list or a string. The last table uses classifyCommand instead,
 * which also weighs the paths against a guard context. The stubbed environment is shared by all
 * tests, so a test that changes it has to put it back.
 */
import { expect, test, vi } from 'vitest'
import { analyzeCommand } from './commands.ts'
import { classifyCommand } from './lexicalChecks.ts'

// The rows expect "~/d" and "$HOME/a" to become "/home/me/d" and "/home/me/a" on every machine.
// Imports are evaluated before this line, so that holds only as long as the analysis looks HOME up
// when it is called, not when its module loads.
vi.stubEnv('HOME', '/home/me')

/** The targets of a command line as "kind path", with the directory when it is not the one the line starts in. */
function targets(command: string, allowGitCommit = false): readonly string[] | string {
  const analysis = analyzeCommand(command, { allowGitCommit }, '/p')
  // A refusal comes back as a string and a permission as a list, so neither can pass for the other
  // in an expectation. The hint about approvals is cut off to keep the expected reasons short.
  if (!analysis.allow) return analysis.reason.replace('. Use kivo_agent.request_approval.', '')
  // For "cd sub && npm test" the move itself is noted from /p and gives "cwd sub", while the
  // argument after it is noted from the new folder and gives "read test in /p/sub".
  return analysis.paths.map(({ kind, path, cwd }) => `${kind} ${path}${cwd === '/p' ? '' : ` in ${cwd}`}`)
}

// The order of the targets counts. A redirection is noted as soon as it is met, the words only
// when their command ends, so "echo hi > out.txt" gives the write before the read. Duplicates stay
// as well: "rm -rf a b" yields both deletions from its own rule and then both names again as
// reads. Reads are noted generously, since any word may name a file; that is why "npm test"
// expects "read test". A row with nothing but the command expects an empty list: allowed, with no
// target.
test.each<[command: string, ...targets: string[]]>([
  // the shell's own language
  ['ls -la'],
  ['echo hi > out.txt', 'write out.txt', 'read hi'],
  ['echo "a b" c\\ d \'$e\' ""', 'read a b', 'read c d', 'read $e'],
  ['cat <in 2>>err >&2', 'read in', 'write err'],
  ['echo x "2">f', 'write f', 'read x', 'read 2'],
  ['cat <&- 2>&- a', 'read -', 'read a'],
  ['ls \\\n  -l # a comment; rm x'],
  ['ls; > f', 'write f'],
  ['ls src > /dev/null 2>/dev/null', 'read src'],
  ['ls\n\npwd\n'],
  ['cd sub && npm test', 'cwd sub', 'read test in /p/sub'],
  ['npm test 2>&1 | tail -20', 'read test'],
  ['cd /p && ls; pwd', 'cwd /p'],
  ['cd sub && ls\n', 'cwd sub'],
  [
    'cd sub && touch a 2>&1 | tee b && ls',
    'cwd sub',
    'write a in /p/sub',
    'read a in /p/sub',
    'write b in /p/sub',
    'read b in /p/sub',
  ],
  ['cd /p && ls || true', 'cwd /p'],
  ['test a = =; A=b pwd > =', 'read a', 'read =', 'read =', 'write ='],
  // what only the shell knows, where nothing can come of it
  ['ls *.json src/[ab]?.ts', 'read .', 'read src/'],
  ['grep -rn x --include=*.ts ~/a*/b', 'read .', 'read x', 'read .', 'read /home/me/'],
  ['git diff HEAD~1 -- *.ts; eslint src/*.ts', 'read HEAD~1', 'read .', 'read src/'],
  ['npm test -- src/*.test.ts', 'read test', 'read src/'],
  ['cat $HOME/a "${HOME}/b c" <~/d', 'read /home/me/d', 'read /home/me/a', 'read /home/me/b c'],
  ['echo "$PATH" $USER > out; test $? = 0', 'write out', 'read 0', 'read =', 'read 0'],
  ['grep -E "^(a|b)$" f; grep "a$\\|b$" f', 'read ^(a|b)$', 'read f', 'read a$\\|b$', 'read f'],
  ['ls | grep ts$ | head', 'read ts$'],
  // For zsh the digit is a file to remove.
  ['rm a 2\\\n> f', 'write f', 'delete a', 'delete 2', 'read a', 'read 2'],
  // prefixes
  ['env -i -- A=1 command -- /usr/bin/wc f', 'read f'],
  ['CI=1 PORT=1 DATABASE_URL=x RAILS_ENV=test npm test', 'read test'],
  ['NODE_ENV=a PYTHONUNBUFFERED=1 GOOS=a GOARCH=b go build', 'read build'],
  ['CARGO_TERM_COLOR=always TF_VAR_a=b DOCKER_BUILDKIT=1 ls'],
  ["BROWSER=none PAGER=cat AWS_PROFILE=a TAP_FLAGS='--cov -x' npm test", 'read test'],
  // git
  ['git -C sub -c color.ui=never diff ../x', 'cwd /p/sub in /p/sub', 'read ../x in /p/sub'],
  ['git branch --list -a'],
  ["git show HEAD^ > f && rm 'a#1'", 'write f', 'read HEAD^', 'delete a#1', 'read a#1'],
  ['git grep -n open -- src', 'read open', 'read src'],
  ['git blame --contents=../f --ignore-revs-file g a', 'read ../f', 'read g', 'read a'],
  ['git grep -f/any/f', 'read /any/f'],
  ['git -C /any diff --no-index a/b c', 'cwd /any in /any', 'read a/b in /any', 'read c in /any'],
  ['cd /any && git grep --no-index word', 'cwd /any', 'read word in /any', 'read . in /any'],
  ['rg --hidden word', 'read .', 'read word'],
  ['grep -rn word', 'read .', 'read word'],
  // package managers
  ['npm ci --ignore-scripts', 'read ci'],
  ['npm run build:web -w packages/a', 'cwd packages/a', 'read run', 'read build:web', 'read packages/a'],
  ['pnpm -C sub exec vitest run', 'cwd sub', 'read run in /p/sub'],
  ['npx -- vitest --outputFile=r.json', 'write r.json', 'read r.json'],
  ['yarn'],
  // files
  ['rm -rf a b', 'delete a', 'delete b', 'read a', 'read b'],
  ['chmod 755 run', 'write run', 'read 755', 'read run'],
  ['truncate -s 0 log', 'write log', 'read 0', 'read log'],
  ['uniq in out', 'write out', 'read in', 'read out'],
  ["printf '%5.2f%%\\n' 3", 'read %5.2f%%\\n', 'read 3'],
  ["printf '%s: %03d\\n' A=1 7 b 0x1f", 'read %s: %03d\\n', 'read A=1', 'read 7', 'read b', 'read 0x1f'],
  ['sort -r --key=2 f', 'read 2', 'read f'],
  // tools
  ['tsc --noEmit -p tsconfig.json', 'cwd tsconfig.json', 'read tsconfig.json'],
  ['tsc --outDir lib', 'write-directory lib', 'read lib'],
  ['eslint -oreport src', 'write report', 'read src'],
  ['go test --coverprofile=c.out', 'write c.out', 'read test', 'read c.out'],
  ['go test -test.coverprofile c.out', 'write c.out', 'read test', 'read c.out'],
  ['vitest --output-file.json=r.json', 'write r.json', 'read r.json'],
  // Where a tool works it writes, and its paths start there.
  ['vitest run --root /any --output-file=r', 'cwd /any', 'write r in /any', 'read run', 'read /any', 'read r'],
  ['vitest list --json', 'read list'],
  ['vitest list --json=f', 'write f', 'read list', 'read f'],
  ['cargo check --manifest-path /any/Cargo.toml', 'cwd /any/Cargo.toml', 'read check', 'read /any/Cargo.toml'],
  ['cargo test -- --logfile=f', 'write f', 'read test', 'read f'],
  ['cargo clippy -- -D warnings', 'read clippy', 'read warnings'],
  ['tsc --noEmit --incremental -p /any', 'cwd /any', 'read /any'],
  ['tsc --outDir dist --rootDir src src/a.ts', 'write-directory dist', 'read dist', 'read src', 'read src/a.ts'],
  ['pytest -vc /any/a.ini', 'cwd /any/a.ini', 'cwd /any/a.ini', 'read /any/a.ini'],
  ['pytest /any/a.py::test -kfoo', 'cwd /any/a.py', 'read /any/a.py::test'],
  ['go build -C sub -o app', 'cwd sub', 'write app in /p/sub', 'read build', 'read sub', 'read app'],
  ['go build -ldflags="-s -w -X \'main.v=1 2\'" .', 'read build', 'read .'],
  ['go test -gcflags="all=-N -l" .', 'read test', 'read .'],
  ['kubectl version --profile_output=f', 'write f', 'read version', 'read f'],
  ['prettier --check --cache-location c .', 'cache c', 'read c', 'read .'],
  ['curl -sL https://a.b/c -o c', 'write c', 'read c'],
  ['docker build -t a --file=D .', 'read D', 'read build', 'read a', 'read D', 'read .'],
  ['node --version'],
  ['sqlite3 --version'],
])('%j is allowed and its targets are known', (command, ...expected) => {
  // When a command is refused by mistake, the helper returns the reason, so the failure shows
  // which check stopped it.
  expect(targets(command)).toEqual(expected)
})

/**
 * For a variable the use matters, too: "cat $FILE" is refused because the unknown value would name
 * a file, while "$USER" passes after echo in the table above, where it is only printed.
 */
const EXPANSION = 'Shell expansion cannot be verified'
/**
 * A word that may stand for other files is accepted for reading at most. "cat $HOME/a" passes
 * above, while "rm -r $HOME/a" has a deletion among its targets and "cd $HOME" changes the
 * directory, and findTargets refuses both.
 */
const DYNAMIC = 'Dynamic shell syntax cannot be verified'
const CONTROL = 'Unsupported shell control or redirection'
/**
 * Only some names may stand before a command: CI and PORT pass above. zsh ties the array "path" to
 * PATH, so the lower-case row has to fail like the upper-case one.
 */
const ENVIRONMENT = 'Execution-changing environment prefix'
/**
 * With xargs the names to remove arrive through the pipe, so the words of the line can't tell
 * them.
 */
const HIDDEN = 'System, remote or hidden execution'
/**
 * GNU tools accept shortened long options and clusters of short ones, so "--out=/any/file" and
 * "-ro f" both name an output file of sort and must be caught like "--output" and "-o".
 */
const OUTPUT_OPTION = 'Unverified execution or output option'
/**
 * Options that hand further options to a compiler or linker are judged by their content:
 * "-ldflags" passes above with "-s -w" but not here with "-o=/any". "terraform fmt" belongs here
 * as well, since the list of looking subcommands lets "fmt" through and a later check has to stop
 * it.
 */
const OVERRIDE = 'Unverified build/test output or execution override'
/**
 * This reason is for the script named exactly "deploy"; "deploy:prod" is refused with another one
 * further down.
 */
const GLOBAL = 'Package publication or global/system mutation'
/**
 * In "cd sub; npm test" the second command runs in /p/sub or, if the move fails, in /p. "cd sub;"
 * is refused even with nothing behind it, because the move itself ends at an operator other than
 * "&&". "cd sub && ls" with a final line break passes above, as the move was joined by "&&" and
 * nothing follows. "cd /p && ls; pwd" passes because the directory stays the same.
 */
const MOVED = 'Conditional working directory cannot be verified'

// Each row names the exact reason, so it fails when another check than the intended one refuses
// the command. Close cases differ in their reason: "# only a comment" leaves no command at all and
// is incomplete, while a comment with a line after it ends an empty command at the line break. The
// long row has 65,541 characters, "echo " included.
test.each([
  [' ', 'Missing command or absolute cwd'],
  [`echo ${'a'.repeat(65_536)}`, 'Invalid or oversized command'],
  ['echo $(id)', EXPANSION],
  ['echo "`id`"', EXPANSION],
  ['echo ${A:=b}', EXPANSION],
  // zsh calculates here, and takes the folder of the file there.
  ['echo $A[PATH=0]', EXPANSION],
  ['cat $HOME:h/a', EXPANSION],
  // A line that goes on makes another name of it, and zsh calculates here too.
  ['cat $HOME\\\nDIR/a', EXPANSION],
  ['echo "$A\\\n[PATH=0]" && rg x', EXPANSION],
  ['echo "$\\\n(id)"', EXPANSION],
  ['cat $FILE', EXPANSION],
  ['A=$B pwd', ENVIRONMENT],
  ['rm *', DYNAMIC],
  ['rm -r $HOME/a', DYNAMIC],
  ['touch ~/a', DYNAMIC],
  ['cd $HOME && ls', DYNAMIC],
  ['echo a > $HOME/a', DYNAMIC],
  ['echo a > $A', DYNAMIC],
  ['cat ~other/a', DYNAMIC],
  ['cat src/*/../../../a', DYNAMIC],
  // A file may be named like an option that writes, or come first where a second one is written.
  ['sort *', DYNAMIC],
  ['uniq src/*', DYNAMIC],
  ['find . -name *.ts', DYNAMIC],
  ['git -C src/* log', DYNAMIC],
  ['git log p*', DYNAMIC],
  ['pnpm --filter src/* test', DYNAMIC],
  ['(ls)', DYNAMIC],
  ['rm =ls', DYNAMIC],
  ['rm secret<1->.env', DYNAMIC],
  // With extended patterns zsh removes, or overwrites, all other files.
  ['rm ^keep', DYNAMIC],
  ['ls > ^keep', DYNAMIC],
  ['cd a^b && rm c', DYNAMIC],
  ['echo "a', 'Unclosed shell quote'],
  ['echo \\', 'Incomplete escape'],
  ['ls &', CONTROL],
  ['ls &> f', CONTROL],
  ['cat << E', CONTROL],
  ['ls >', 'Missing redirection target'],
  // zsh removes the file "12", too.
  ['rm a 12> f', CONTROL],
  ['ls >& f', 'Unverified file descriptor redirection'],
  // bash takes "/any" and "any" for further arguments.
  ['rm -rf sub <&-/any', 'Unverified file descriptor redirection'],
  ['touch a 2>&-any', 'Unverified file descriptor redirection'],
  ['ls &&', 'Incomplete shell command'],
  ['> f', 'Incomplete shell command'],
  ['# only a comment', 'Incomplete shell command'],
  ['# a comment\nls', 'Empty shell command'],
  ['cd sub; npm test', MOVED],
  ['cd sub;', MOVED],
  ['cd sub && ls | head; rm a', MOVED],
  ['cd sub && ls || rm a', MOVED],
  ['cd sub && ls | cd ../.. && rm a', MOVED],
  ['ls | cd sub && rm a', 'Ambiguous working directory'],
  ['grep -q x f && cd sub && ls; rm a', MOVED],
  ['git -C sub status || true', 'Ambiguous working directory'],
  ['cd -', 'Unverifiable working directory'],
  // For zsh this is no folder's name but the directory that the shell is in.
  ['cd +0 && rm -rf ../../other', 'Unverifiable working directory'],
  // These move a process of their own, or some shells only.
  ['env cd sub && touch ../x', 'Unverifiable working directory'],
  ['A=1 cd sub && touch ../x', 'Unverifiable working directory'],
  ['command cd sub && touch ../x', 'Unverifiable working directory'],
  ['/usr/bin/cd sub && touch ../x', 'Unverifiable working directory'],

  ['PATH=. ls', ENVIRONMENT],
  ['path=. ls', ENVIRONMENT],
  ['HOME=sub git status', ENVIRONMENT],
  ["EDITOR='touch /any/file' git commit", ENVIRONMENT],
  ['GIT_TRACE2=/any/file git status', ENVIRONMENT],
  ["SECONDS='a[$(id)]' ls", ENVIRONMENT],
  ['CARGO_TARGET_DIR=/any cargo check', ENVIRONMENT],
  ['GOFLAGS=-o=/any go build', ENVIRONMENT],
  ['TF_CLI_ARGS_plan=-out=/any terraform plan', ENVIRONMENT],
  ['PYTEST_ADDOPTS=--junitxml=/any pytest', ENVIRONMENT],
  ['PYTHONPYCACHEPREFIX=/any pytest', ENVIRONMENT],
  ['NODE_V8_COVERAGE=/any prettier --check x.ts', ENVIRONMENT],
  ['KUBECACHEDIR=/any kubectl get pods', ENVIRONMENT],
  ['SSLKEYLOGFILE=/any curl https://a.b', ENVIRONMENT],
  ["GH_BROWSER='touch /any' gh issue list --web", ENVIRONMENT],
  ["BROWSER='touch /any' gh issue list --web", ENVIRONMENT],
  ['DOCKER_CONFIG=sub docker build .', ENVIRONMENT],
  ["CC='touch /any' go build", ENVIRONMENT],
  ["SOME_OPTS='-o /any' npm test", ENVIRONMENT],
  ['env -u A ls', 'Unverifiable command prefix'],
  ['/usr/local/bin/ls', 'Unverified executable path'],
  ['sudo ls', HIDDEN],
  ['ls | xargs rm', HIDDEN],
  ['python3.12 -c 1', 'Interpreter execution cannot be verified'],
  ['nodejs --version', 'Unknown command cannot be verified'],
  ['frobnicate', 'Unknown command cannot be verified'],

  ['git push', 'Git history or remote mutation'],
  ['git -c core.fsmonitor=x status', 'Unverified git configuration'],
  ['git --git-dir=x log', 'Unverified git prefix'],
  ['git commit -m x', 'Git commit requires approval'],
  ['git branch -D x', 'Branch or tag mutation'],
  ['git stash', 'Stash or worktree mutation'],
  ['git config a.b c', 'Git configuration mutation'],
  ['git frob', 'Unverified git subcommand or alias'],
  ['git diff --output=/f', 'Git output or execution override'],
  ['git grep --open x', 'Git grep pager can execute a shell command'],
  ['git grep -nO x', 'Git grep pager can execute a shell command'],

  ['npm install left-pad', 'Package installation cannot accept positional arguments'],
  ['npm run deploy', GLOBAL],
  ['npm i -g', GLOBAL],
  ['npm run deploy:prod', 'Package script may deploy, publish or mutate remote state'],
  ['npm build', 'Unverified package script'],
  ['yarn run anything', 'Unverified package script'],
  ['npm test --node-options=x', 'Unverified package manager option'],
  ['npm test --loglevel loud', 'Unverified package manager option value'],
  ['npx vitest --run', 'Unverified package execution option'],
  ['npx --prefix sub vitest', 'Unverified package execution directory'],
  ['npx rm', 'Missing deletion target'],

  ['printf -v PATH x', 'Unverified printf option or shell variable assignment'],
  // zsh would run the project's own "0/rg" after this.
  ['printf %d PATH=0 && rg x', 'Unverified or state-changing printf conversion'],
  ["printf '%s %*d' a 1 2 b PATH=0", 'Unverified or state-changing printf conversion'],
  ['test -t PATH=0', 'Shell variable assignment'],
  ['printf %n x', 'Unverified or state-changing printf conversion'],
  ["printf %d 'a[$(id)]'", EXPANSION],
  ["test -v 'a[$(id)]'", EXPANSION],
  ['find . -delete', 'Find mutation or hidden execution'],
  ['find f -fprint0 /any/file', 'Find mutation or hidden execution'],
  ['sort --out=/any/file f', OUTPUT_OPTION],
  ['sort -ro f f', OUTPUT_OPTION],
  ['sort --files0-from=list', OUTPUT_OPTION],
  ['rg --pre x y', OUTPUT_OPTION],
  ['sed -n 1p f', 'Script execution or output cannot be verified'],
  ['mv a b', 'Use guarded Write/Edit for file mutations'],
  ['chmod 755', 'Missing deletion target'],
  ['chmod -r /any/file f', 'Unverified file mutation option'],
  ['rm --no-preserve-root /', 'Unverified file mutation option'],
  ['shred -n x f', 'Invalid destructive option value'],
  ['uniq --output=x', 'Unverified uniq option'],
  ['uniq a b c', 'Unverified uniq arguments'],
  ['date -s 0', 'System clock mutation or unverified date option'],
  ['file -C -m x', 'Unverified magic compilation or file option'],

  ['tsc -p .', 'TypeScript emission requires an explicit output target or --noEmit'],
  ['tsc --noEmit false', 'TypeScript emission requires an explicit output target or --noEmit'],
  ['tsc -B', 'Unverified TypeScript response file, project build or cleanup'],
  ['tsc --outDir null', 'Unverified TypeScript output reset'],
  ['tsc --outDir lib --rootDir sub /any/x.ts', 'TypeScript emission outside the output target'],
  ['eslint --fix .', OUTPUT_OPTION],
  ['eslint --fix=true .', OUTPUT_OPTION],
  ['prettier -lw .', OUTPUT_OPTION],
  ['prettier --write=true .', OUTPUT_OPTION],
  ['eslint -o', 'Missing or unverified output target'],
  ['go run .', OUTPUT_OPTION],
  ['go fmt', OVERRIDE],
  ['go test -exec x', OVERRIDE],
  ['go build -toolexec=x', OVERRIDE],
  ['go build -ldflags=-o=/any .', OVERRIDE],
  ['go build -ldflags "-s -extldflags -Wl,-Map=/any" .', OVERRIDE],
  ['go build -gcflags=-cpuprofile=/any .', OVERRIDE],
  ['cargo build --config a=b', OVERRIDE],
  ['cargo clippy -- --emit=dep-info=/any', OVERRIDE],
  ['pytest -vocache_dir=/any', OVERRIDE],
  ['vitest --exec-argv=--cpu-prof-dir=/any', OVERRIDE],
  ['kubectl get pods --kubeconfig=runs-a-program', OVERRIDE],
  ['terraform fmt', OVERRIDE],
  ['terraform apply', 'Deployment or infrastructure mutation'],
  ['vercel', 'Deployment or infrastructure mutation'],
  ['docker build --push .', 'Build publication, export or unverified option requires approval'],
  ['docker build --pull=x .', 'Invalid build flag value'],
  ['gh pr merge', 'External service mutation'],
  ['curl -d x https://a.b', 'HTTP mutation or unverified curl option/output'],
  ["curl 'https://a.b/{/any/file}' -o '#1'", 'HTTP mutation or unverified curl option/output'],
  ['curl --retry x https://a.b', 'Invalid curl option value'],
  ['wget https://a.b', 'Unverified wget output; use curl with an explicit output path'],
  ['wget --post-data=x a', 'HTTP mutation or unverified wget configuration'],
  ['psql -c x', 'SQL execution, including INSERT, requires approval'],
  ['rake db', 'Database migration or script execution'],
])('%j is refused: %s', (command, reason) => {
  // A command that is allowed by mistake yields a list, which never equals the reason, and the
  // failure then shows the targets found.
  expect(targets(command)).toBe(reason)
})

test('where CDPATH is set, a bare name is no folder of this one', () => {
  vi.stubEnv('CDPATH', '/any')
  // With CDPATH set, cd looks for a bare name in the folders listed there first. A leading dot
  // alone doesn't prevent that, only a first part of "." or "..", so ".sub" is refused and "./sub"
  // isn't.
  expect(targets('cd .sub && ls')).toBe('CDPATH is set, so write the folder as ./.sub')
  expect(targets('cd ./sub && ls')).toEqual(['cwd ./sub'])
  // The variable belongs to the process, not to this test; left in place, it would make any later
  // "cd sub" in this file fail.
  vi.stubEnv('CDPATH', undefined)
})

test('commits are possible where the run may commit', () => {
  // The message after -m is text and no target, while the file after -F is read. Without the
  // second argument the helper forbids commits, as the row "git commit -m x" above expects.
  expect(targets('git commit -a -m "a message" -F note -- f', true)).toEqual(['read note', 'read f'])
  // The permission covers new commits only; --amend replaces the last one.
  expect(targets('git commit --amend', true)).toBe('Unverified git commit option requires approval')
})

// An undefined reason means allowed. Reading is free outside the roots, so "cat /elsewhere" passes
// where "touch /elsewhere" doesn't, but a forbidden root is closed to reads too, even through a
// pattern like "/priv*" that could match it. ".GIT" counts as git's folder because some file
// systems ignore case.
test.each([
  ['touch /r/a', undefined],
  ['rm -r /p/node_modules/a', undefined],
  ['touch /tmp/a', undefined],
  ['cat /elsewhere', undefined],
  ['cat /private/key', 'Private run path'],
  ['cat /priv*/key', 'Private run path'],
  ['touch /p/a', 'Path has no snapshot coverage'],
  ['touch /p/.GIT/config', 'Git metadata is private'],
  ['rm -r /r', 'Private or uncovered write path'],
  ['touch /elsewhere', 'Write outside guarded roots'],
  ['touch /tmp/kivo-run/a', 'kIVO private temp data'],
])('by its texts alone, %s: %s', (command, reason) => {
  // /r is a repository and /p is not, and looseSnapshot is off, so a new file is allowed in /r but
  // not directly in /p. Removing /r whole would take the uncovered /r/big with it.
  const context = {
    roots: ['/p', '/r'],
    repos: ['/r'],
    forbiddenRoots: ['/private'],
    uncoveredPaths: ['/r/big'],
    allowGitCommit: false,
    looseSnapshot: false,
    tempRoots: ['/tmp'],
  }
  const verdict = classifyCommand(command, context, '/p')
  // Here the full text is compared, with the hint that the helper above cuts off. The "&&" leaves
  // an undefined reason undefined, so allowed rows don't expect a string.
  expect(verdict.allow ? undefined : verdict.reason).toBe(reason && `${reason}. Use kivo_agent.request_approval.`)
})
