import { readdirSync } from 'node:fs'
import { has, read } from './markers.ts'

const GEM_RE = /^\s*(?:gem|\w+\.add_(?:development_)?dependency)\s*\(?\s*["']([^"']+)["']/gm

/** The ways in which a Rakefile gets a task "test", each at the start of a line. */
const TEST_TASK_RES = [
  /^\s*task\s*(?:\(?\s*:test\b|["']test["'])/m,
  /^\s*Rake::TestTask\.new[ \t]*\([ \t]*(?:(?::test|["']test["'])[ \t]*)?\)/m,
  /^\s*Rake::TestTask\.new[ \t]+(?::test|["']test["'])(?:[ \t,{]|$)/m,
  /^\s*Rake::TestTask\.new[ \t]*(?:\bdo\b|\{|#|$)/m,
  /^\s*(?:require|load)\s*\(?\s*["'](?:\.\/)?(?:lib\/)?tasks\/test(?:\.rake|\.rb)?["']/m,
]

/** The linters that the Gemfile names, be it by the gem's own description, and one test runner. */
export function rubyChecks(worktree: string): readonly string[] {
  if (!has(worktree, 'Gemfile')) return []
  const gems = gemsOf(worktree)
  const declared = (name: string): boolean => gems.some((gem) => gem === name || gem.startsWith(`${name}-`))
  const rails = has(worktree, 'config/application.rb')

  const checks: string[] = []
  if (declared('rubocop')) checks.push('bundle exec rubocop --format simple')
  if (rails && gems.includes('brakeman')) checks.push('bundle exec brakeman --quiet --no-pager')
  if (has(worktree, 'spec') && declared('rspec')) checks.push('bundle exec rspec')
  else if (!has(worktree, 'test')) return checks
  else if (rails && (gems.includes('rails') || gems.includes('railties'))) checks.push('bundle exec rails test')
  else if (gems.includes('rake') && hasTestTask(read(worktree, 'Rakefile'))) checks.push('bundle exec rake test')
  return checks
}

function gemsOf(worktree: string): readonly string[] {
  const gemfile = read(worktree, 'Gemfile')
  const described = /^\s*gemspec\b/m.test(gemfile)
    ? readdirSync(worktree).filter((name) => name.endsWith('.gemspec'))
    : []
  const texts = [gemfile, ...described.map((name) => read(worktree, name))]
  return texts.flatMap((text) => [...text.matchAll(GEM_RE)].map(([, name]) => name!))
}

function hasTestTask(rakefile: string): boolean {
  // Inside a namespace the task has another name.
  const namespaced = /^(?!\s*#).*\b(?:in_)?namespace\b/m.test(rakefile)
  return !namespaced && TEST_TASK_RES.some((task) => task.test(rakefile))
}
