import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { has, moduleFolders, read } from './markers.ts'

// The ecosystems whose one tool both builds and tests.

/**
 * Without "--workspace" a package at the top would be checked alone, and without "--no-fail-fast" a test program that has long
 * failed would hide what a task breaks in those after it.
 */
export function cargoChecks(worktree: string): readonly string[] {
  if (!has(worktree, 'Cargo.toml')) return []
  return ['cargo check --workspace --all-targets --quiet', 'cargo test --workspace --quiet --no-fail-fast']
}

export function goChecks(worktree: string): readonly string[] {
  return has(worktree, 'go.mod') ? ['go build ./... && go vet ./...', 'go test ./...'] : []
}

export function swiftChecks(worktree: string): readonly string[] {
  if (!has(worktree, 'Package.swift')) return []
  return ['swift build', ...(has(worktree, 'Tests') ? ['swift test'] : [])]
}

export function mixChecks(worktree: string): readonly string[] {
  if (!has(worktree, 'mix.exs')) return []
  return ['mix compile', ...(has(worktree, 'test/test_helper.exs') ? ['mix test'] : [])]
}

/** Gradle, and Maven too where a project has both. A module that has long failed must not hide what a task breaks in others. */
export function jvmChecks(worktree: string): readonly string[] {
  const gradle = has(worktree, 'gradlew')
  const maven = has(worktree, 'pom.xml')
  if (!gradle && !maven) return []
  const tested = hasJvmTests(worktree)
  return [
    ...(gradle ? ['./gradlew -q assemble', ...(tested ? ['./gradlew -q test --continue'] : [])] : []),
    ...(maven ? ['mvn -q -DskipTests compile', ...(tested ? ['mvn -q test --fail-at-end'] : [])] : []),
  ]
}

function hasJvmTests(worktree: string): boolean {
  const isModule = (folder: string): boolean =>
    folder === '' || ['pom.xml', 'build.gradle', 'build.gradle.kts'].some((file) => has(worktree, join(folder, file)))
  return moduleFolders(worktree, ['node_modules', 'vendor', 'build', 'target'])
    .filter(isModule)
    .some((folder) => ['java', 'kotlin', 'groovy', 'scala'].some((l) => has(worktree, join(folder, 'src/test', l))))
}

export function dotnetChecks(worktree: string): readonly string[] {
  if (!readdirSync(worktree).some((name) => name.endsWith('.sln') || name.endsWith('.csproj'))) return []
  return ['dotnet build --nologo -v q', ...(hasDotnetTests(worktree) ? ['dotnet test'] : [])]
}

function hasDotnetTests(worktree: string): boolean {
  const projects = moduleFolders(worktree, ['node_modules', 'vendor', 'bin', 'obj']).flatMap((folder) =>
    readdirSync(join(worktree, folder), { withFileTypes: true })
      .filter((entry) => entry.isFile() && entry.name.endsWith('.csproj'))
      .map(({ name }) => join(folder, name)),
  )
  const named = projects.some((path) => /(?:^|[./_-])tests?\.csproj$/i.test(path) || /Tests?\.csproj$/.test(path))
  return named || projects.some((path) => isTestProject(read(worktree, path)))
}

function isTestProject(project: string): boolean {
  return (
    /<IsTestProject\b[^>]*>\s*true\s*<\/IsTestProject>/i.test(project) ||
    /\b(?:Include|Update)\s*=\s*(["'])Microsoft\.NET\.Test\.Sdk\1/i.test(project)
  )
}

export function dartChecks(worktree: string): readonly string[] {
  if (!has(worktree, 'pubspec.yaml')) return []
  const pubspec = read(worktree, 'pubspec.yaml')
  const flutter = /^\s+flutter[ \t]*:/m.test(pubspec)
  const tool = flutter ? 'flutter' : 'dart'
  const tests = flutter ? /^\s+flutter_test[ \t]*:/m : /^\s+test[ \t]*:/m
  const tested = has(worktree, 'test') && tests.test(pubspecDependencies(pubspec))
  return [`${tool} analyze`, ...(tested ? [`${tool} test`] : [])]
}

/** The bodies of the dependency sections: the indented and the blank lines that follow their headers. */
function pubspecDependencies(pubspec: string): string {
  const sections = pubspec.matchAll(/^(?:dev_)?dependencies[ \t]*:[ \t]*(?:#.*)?\n((?:[ \t].*(?:\n|$)|\n)*)/gm)
  return [...sections].map(([, body]) => body).join('\n')
}
