/*
 * Checks which commands are proposed for a project, judged by the files in its folder, and which
 * of several commands are dropped because another one covers them. Detection is driven by a table:
 * each project is written to a new folder, and the commands found there must match its list
 * exactly, in order. Deduplication works on one package whose scripts give different commands the
 * same meaning. No command is run here; they are compared as text.
 */
import { describe, expect, it } from 'vitest'
import { type Files, makeFolder } from '../../../../tests/support/repos.ts'
import { dedupeVerifyCommands, detectDefaultVerifyCommands } from './verificationCommands.ts'

const packageFile = (content: object): Files => ({ 'package.json': JSON.stringify(content) })
/**
 * Stands for installed dependencies. A package that declares some and has no such folder gets a
 * reason with its commands, which the table doesn't expect.
 */
const packages = { 'node_modules/.keep': '' }
/**
 * The placeholder that npm init writes as the test script. It can only fail, so it must not become
 * a check.
 */
const NO_TEST = 'echo "Error: no test specified" && exit 1'

interface Project {
  readonly files: Files
  /**
   * Paths relative to the project, none if absent. In the Python case only two of seven reach
   * py_compile: notes.txt is no Python file, gone.py doesn't exist, two paths lead out of the
   * folder, and one contains a line break. The quote in it's.py has to survive the shell, hence
   * './it'\''s.py'.
   */
  readonly changed?: readonly string[]
  readonly checks: readonly string[]
}

/**
 * Many entries are near misses. A comment or pytest-cov does not count as pytest, a test task
 * inside a namespace is not the plain one, app has tests but no pom.xml of its own, Latest.csproj
 * merely contains the letters "test", and in the Dart project test stands under scripts, not under
 * dependencies. A package.json that can't be parsed gives no commands, but must not keep Cargo and
 * Go from giving theirs. With both spec and test folders, the Rails application gets rspec alone.
 */
const PROJECTS: Readonly<Record<string, Project>> = {
  'no known files': { files: { 'README.md': '' }, checks: [] },
  'a pnpm package': {
    files: { ...packageFile({ scripts: { typecheck: 'tsc', test: 'vitest' } }), 'pnpm-lock.yaml': '', ...packages },
    checks: ['pnpm run typecheck', 'pnpm run test'],
  },
  'an npm package without tests': {
    files: {
      ...packageFile({ scripts: { test: NO_TEST }, dependencies: { typescript: '5' } }),
      'tsconfig.json': '',
      ...packages,
    },
    checks: ['npm exec --no -- tsc --noEmit'],
  },
  'a Next.js package, which names types that it has to write first': {
    files: { ...packageFile({ dependencies: { next: '16', typescript: '5' } }), 'tsconfig.json': '', ...packages },
    checks: ['npm exec --no -- next typegen > /dev/null 2>&1; npm exec --no -- tsc --noEmit'],
  },
  'a yarn package with a compiler': {
    files: {
      ...packageFile({ devDependencies: { typescript: '5' } }),
      'yarn.lock': '',
      'tsconfig.json': '{}',
      ...packages,
    },
    checks: ['yarn exec tsc --noEmit'],
  },
  'a Bun package with a compiler': {
    files: {
      ...packageFile({ scripts: { test: 'bun test' }, devDependencies: { typescript: '5' } }),
      'bun.lock': '',
      'tsconfig.json': '{}',
      ...packages,
    },
    checks: ['bun x tsc --noEmit', 'bun run test'],
  },
  'a package that needs no others': {
    files: packageFile({ scripts: { test: 'node --test' } }),
    checks: ['npm run -s test'],
  },
  'a package that finds the others without a folder': {
    files: {
      ...packageFile({ scripts: { test: 'jest' }, devDependencies: { jest: '30' } }),
      'yarn.lock': '',
      '.pnp.cjs': '',
    },
    checks: ['yarn run test'],
  },
  'a broken package beside Cargo and Go': {
    files: { 'package.json': '{', 'Cargo.toml': '', 'go.mod': '' },
    checks: [
      'cargo check --workspace --all-targets --quiet',
      'cargo test --workspace --quiet --no-fail-fast',
      'go build ./... && go vet ./...',
      'go test ./...',
    ],
  },
  'Python with pytest': {
    files: { 'requirements.txt': 'flask\npytest>=7\n', "it's.py": '', 'src/a.py': '', 'notes.txt': '' },
    changed: ["it's.py", 'src/a.py', 'notes.txt', 'gone.py', '../out.py', '/etc/a.py', 'line\nbreak.py'],
    checks: ['python3 -m pytest -q', String.raw`python3 -m py_compile './it'\''s.py' './src/a.py'`],
  },
  'Python without pytest': {
    files: { 'pyproject.toml': '[project]\n  # pytest\ndependencies = ["pytest-cov"]\n' },
    checks: [],
  },
  'Python with a pytest section': { files: { 'tox.ini': '[pytest]\n' }, checks: ['python3 -m pytest -q'] },
  'a Rails application with specs': {
    files: {
      Gemfile: "gem 'rails'\ngem 'rspec-rails'\n  gem('rubocop-rails')\ngem \"brakeman\"\n",
      'config/application.rb': '',
      'spec/a_spec.rb': '',
      'test/a_test.rb': '',
    },
    checks: ['bundle exec rubocop --format simple', 'bundle exec brakeman --quiet --no-pager', 'bundle exec rspec'],
  },
  'a Rails application with tests': {
    files: { Gemfile: 'gem "rails"', 'config/application.rb': '', 'test/a_test.rb': '' },
    checks: ['bundle exec rails test'],
  },
  'a gem with a test task': {
    files: { Gemfile: 'gem "rake"', Rakefile: 'Rake::TestTask.new do |t|\nend\n', 'test/a_test.rb': '' },
    checks: ['bundle exec rake test'],
  },
  'a gem that names its tools in its own description': {
    files: {
      Gemfile: 'source "https://rubygems.org"\n\ngemspec\n',
      'a.gemspec': '  spec.add_development_dependency "rubocop", "~> 1.0"\n  s.add_development_dependency("rspec")\n',
      'spec/a_spec.rb': '',
    },
    checks: ['bundle exec rubocop --format simple', 'bundle exec rspec'],
  },
  'a gem whose task has a namespace': {
    files: { Gemfile: 'gem "rake"', Rakefile: 'namespace :x do\n  task :test\nend\n', 'test/a_test.rb': '' },
    checks: [],
  },
  Swift: { files: { 'Package.swift': '', 'Tests/a.swift': '' }, checks: ['swift build', 'swift test'] },
  'Gradle with tests in a module': {
    files: { gradlew: '', 'app/build.gradle.kts': '', 'app/src/test/kotlin/A.kt': '' },
    checks: ['./gradlew -q assemble', './gradlew -q test --continue'],
  },
  'Maven with tests in a folder that is no module': {
    files: { 'pom.xml': '', 'app/src/test/java/A.java': '' },
    checks: ['mvn -q -DskipTests compile'],
  },
  '.NET with a test project': {
    files: { 'App.sln': '', 'tests/unit/UnitTests.csproj': '' },
    checks: ['dotnet build --nologo -v q', 'dotnet test'],
  },
  '.NET with a test package': {
    files: { 'App.csproj': '<PackageReference Include="Microsoft.NET.Test.Sdk" Version="17" />' },
    checks: ['dotnet build --nologo -v q', 'dotnet test'],
  },
  '.NET without tests': { files: { 'Latest.csproj': '<Project />' }, checks: ['dotnet build --nologo -v q'] },
  Elixir: { files: { 'mix.exs': '', 'test/test_helper.exs': '' }, checks: ['mix compile', 'mix test'] },
  Flutter: {
    files: {
      'pubspec.yaml': 'dependencies:\n  flutter:\n    sdk: flutter\n\ndev_dependencies: # tools\n  flutter_test:\n',
      'test/a.dart': '',
    },
    checks: ['flutter analyze', 'flutter test'],
  },
  'Dart without a test package': {
    files: { 'pubspec.yaml': 'name: a\nscripts:\n  test: x\n', 'test/a.dart': '' },
    checks: ['dart analyze'],
  },
}

describe('detectDefaultVerifyCommands', () => {
  // The key of each entry completes the title. In the Next.js case, a semicolon joins the two
  // commands, so the types are checked even if writing them fails.
  it.each(Object.entries(PROJECTS))('finds the checks of %s', (_, { files, changed, checks }) => {
    const found = detectDefaultVerifyCommands(makeFolder(files), changed ?? [])
    // The expected objects hold a command and nothing else, so an unexpected reason fails the case
    // too.
    expect(found).toEqual(checks.map((command) => ({ command })))
  })

  it('gives a reason not to run the checks of a package without its dependencies', () => {
    // Jest is declared, but there is neither node_modules nor .pnp.cjs. The go.mod shows that the
    // reason stays with the package's own commands and doesn't spread to those of Go.
    const folder = makeFolder({
      ...packageFile({ scripts: { test: 'jest' }, devDependencies: { jest: '30' } }),
      'go.mod': '',
    })
    // The command is still listed, not left out: runVerifyCommands then reports it as skipped,
    // with the reason as its summary.
    expect(detectDefaultVerifyCommands(folder, [])).toEqual([
      { command: 'npm run -s test', reason: 'dependencies not installed' },
      { command: 'go build ./... && go vet ./...' },
      { command: 'go test ./...' },
    ])
  })
})

describe('dedupeVerifyCommands', () => {
  // The two spaces in typecheck are deliberate: "npx tsc --noEmit" has to match the script
  // although the spacing differs. The script named all is a compound, whose parts are not taken as
  // covered one by one.
  const scripts = { test: 'vitest run', typecheck: 'tsc  --noEmit', all: 'npm test && npm run lint', lint: 'eslint .' }
  const folder = makeFolder(packageFile({ scripts }))

  // Each row gives a title, the commands given and those kept. Among equals the first stays, as
  // "npm t" does, but a partial run gives way to a full one even if that comes later. "npm run
  // all" goes because its body is the whole text of the compound before it, while "npm test" stays
  // beside that compound. Extra options such as --coverage do more, -t without a name narrows
  // nothing, and "bun test" starts Bun's own test runner instead of the script.
  it.each<readonly [string, readonly string[], readonly string[]]>([
    ['a part of a script that runs in full later', ['npm test -- src/parser', 'npm run -s test'], ['npm run -s test']],
    ['other names of a script', ['npm t', 'yarn test', 'pnpm run test', 'npx vitest run'], ['npm t']],
    ['the body of a script', ['npm run -s typecheck', 'npx tsc --noEmit'], ['npm run -s typecheck']],
    [
      'a compound command by its whole text only',
      ['npm test', 'npm test && npm run lint', 'npm run all'],
      ['npm test', 'npm test && npm run lint'],
    ],
    ['the same text', ['make  check', 'make check'], ['make  check']],
    [
      'nothing that does more or something else',
      ['npm test', 'npm test -- --coverage', 'npm test -- -t', 'bun test'],
      ['npm test', 'npm test -- --coverage', 'npm test -- -t', 'bun test'],
    ],
  ])('drops %s', (_, given, kept) => {
    const { commands, dropped } = dedupeVerifyCommands(
      folder,
      given.map((command) => ({ command })),
    )
    // Kept commands retain their order and their spelling, so "make  check" still has both spaces.
    expect(commands.map(({ command }) => command)).toEqual(kept)
    // Nothing may vanish silently: with four given and one kept, three must be listed as dropped.
    expect(dropped).toHaveLength(given.length - kept.length)
  })

  it('names the covering command', () => {
    // With a name after it, -t selects some of the tests, so the full run covers this command. The
    // covering one comes second, so it has to be looked for further on in the list too.
    const specs = [{ command: 'npm test -- -t adds' }, { command: 'npm test' }]
    expect(dedupeVerifyCommands(folder, specs).dropped).toEqual([
      { command: 'npm test -- -t adds', coveredBy: 'npm test' },
    ])
  })
})
