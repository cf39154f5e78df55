/*
 * Checks the way from version files to a command's environment in three stages: the parsers on
 * bare text, the version order on a list, and withProjectRuby on a made-up home in the temp
 * folder. The later tests share `home` and `project`, which are new before each test, so answers
 * that withProjectRuby remembered for an earlier home can't match. Within a test, files are
 * rewritten between calls, which also shows that a remembered answer gives way once a file it
 * rests on has changed.
 */
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { withProjectRuby } from './ruby.ts'
import { compareVersions } from './rubyInstallations.ts'
import { parseGemfile, parseMiseToml, parseRubyVersion, parseToolVersions, type RubyWish } from './versionFiles.ts'

const none: RubyWish = { kind: 'none' }
const unsupported: RubyWish = { kind: 'unsupported' }
const version = (text: string): RubyWish => ({ kind: 'version', version: text })

// An unfinished wish is unsupported, not none: "3.3@" lacks the gemset it announces, and the list
// without its "]" is not half read as 3.3. Keys count only in their own section, so the version
// under tools.node is no Ruby.
test.each<[string, (text: string) => RubyWish, RubyWish]>([
  ['\n# why\nruby-3.3.0 # here\n', parseRubyVersion, version('3.3.0')],
  ['3.3@rails7', parseRubyVersion, { kind: 'version', version: '3.3', gemset: 'rails7' }],
  ['3.3@', parseRubyVersion, unsupported],
  ['jruby-9.4.5.0', parseRubyVersion, unsupported],
  ['3', parseRubyVersion, unsupported],
  ['# nothing', parseRubyVersion, none],
  ['nodejs 20\nruby 3.3.0 3.2.2', parseToolVersions, version('3.3.0')],
  ['ruby ref:master', parseToolVersions, unsupported],
  ['nodejs 20', parseToolVersions, none],
  ['[tools]\nruby = [\n  "3.3", # new\n  "3.2",\n]', parseMiseToml, version('3.3')],
  ['[tools]\nruby = [ "3.3",', parseMiseToml, unsupported],
  ['[tools]\n"ruby" = { version = "3.3.0", path = "x" }', parseMiseToml, version('3.3.0')],
  ["[tools.ruby]\nversion = '3.3.0'", parseMiseToml, version('3.3.0')],
  ['[tools.node]\nversion = "20"\n[[x]]\nruby = "1.2"', parseMiseToml, none],
  ['[tools]\nruby = "latest"', parseMiseToml, unsupported],
])('%j', (text, parse, expected) => {
  expect(parse(text)).toEqual(expected)
})

test.each([
  ["ruby '3.2.2'", version('3.2.2')],
  ['ruby("3.2.2", engine: "jruby", engine_version: "9")', unsupported],
  ['ruby "3.2.2", :engine => :ruby', version('3.2.2')],
  ["ruby '~> 3.2'", none],
  ['ruby RUBY_VERSION', none],
  ['ruby file: ".ruby-version"', version('3.1.0')],
  ['ruby file: "../outside"', none],
])('Gemfile with %s', (line, expected) => {
  // The extra level "in" lets "../outside" be a real file with a valid version, so that case gives
  // none because of where the file lies, not because it is absent.
  const folder = join(mkdtempSync(join(tmpdir(), 'gemfile-')), 'in')
  mkdirSync(folder)
  writeFileSync(join(folder, '.ruby-version'), '3.1.0@set')
  writeFileSync(join(folder, '../outside'), '3.0.0')
  expect(parseGemfile(`source "x"\n${line}\n`, folder).wish).toEqual(expected)
})

test('releases come after their previews', () => {
  // Compared as plain text, preview10 would come before preview2 and 3.3.10 before 3.3.2. The list
  // is reversed first so that a comparison that does nothing can't pass.
  const sorted = ['3.3.0-preview2', '3.3.0-preview10', '3.3.0-rc1', '3.3.0', '3.3.2', '3.3.10']
  expect([...sorted].reverse().sort(compareVersions)).toEqual(sorted)
})

let home: string
let project: string

/**
 * An empty file is enough, as the search only asks whether bin/ruby is a file and never runs it.
 */
const install = (path: string): void => {
  mkdirSync(join(home, path, 'bin'), { recursive: true })
  writeFileSync(join(home, path, 'bin/ruby'), '')
  chmodSync(join(home, path, 'bin/ruby'), 0o755)
}
const ask = (file: string, text: string): void => writeFileSync(join(project, file), text)
/**
 * Without the empty systemRubyDirs, Rubies in /opt/rubies of the machine that runs the tests would
 * join in.
 */
const resolved = (env = {}) =>
  withProjectRuby(project, { HOME: home, PATH: '/usr/bin', ...env }, { systemRubyDirs: [] })

beforeEach(() => {
  // On macOS the temp folder is reached through a link; the real path gives home one spelling.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'ruby-')))
  project = join(home, 'work/app')
  mkdirSync(project, { recursive: true })
})

test('the newest Ruby of the wanted line is taken, previews last, and rvm first among equals', () => {
  install('.rbenv/versions/3.3.1')
  install('.asdf/installs/ruby/3.3.5')
  install('.rbenv/versions/3.3.6-preview1')
  install('.rvm/rubies/ruby-3.3.1')
  // If this link counted as an installation, "3.3" would match it exactly and 3.3.1 would win over
  // the newest of the line.
  symlinkSync('3.3.1', join(home, '.rbenv/versions/3.3'))
  ask('.ruby-version', '3.3')
  expect(resolved().ruby).toMatchObject({ version: '3.3.6-preview1', manager: 'rbenv' })
  ask('.ruby-version', '3.3.1')
  expect(resolved().ruby).toMatchObject({ version: '3.3.1', manager: 'rvm', source: '.ruby-version' })
})

test('a wish that can’t be met is told, until the Ruby is installed', () => {
  // The empty folder has no Ruby to offer, but it decides that the note suggests rbenv.
  mkdirSync(join(home, '.rbenv'))
  ask('.tool-versions', 'ruby 3.3.0')
  expect(resolved()).toEqual({
    env: { HOME: home, PATH: '/usr/bin' },
    missing: {
      version: '3.3.0',
      note: 'Ruby 3.3.0 requested by .tool-versions is not installed (e.g. `rbenv install 3.3.0`)',
    },
  })
  // The versions folder was watched while it didn't exist, so its appearance makes the remembered
  // "missing" outdated.
  install('.rbenv/versions/3.3.0')
  expect(resolved().env['PATH']).toBe(`${join(home, '.rbenv/versions/3.3.0/bin')}:/usr/bin`)
  // "system" is no version and ends the search, so .tool-versions in the same folder is no longer
  // read and nothing is reported missing.
  ask('.ruby-version', 'system')
  expect(resolved()).toEqual({ env: { HOME: home, PATH: '/usr/bin' } })
  rmSync(join(project, '.ruby-version'))
  expect(resolved().ruby).toBeDefined()
})

test('rvm’s gem folders follow the gemset, and leave with another manager’s Ruby', () => {
  install('.rvm/rubies/ruby-3.3.0')
  install('.rbenv/versions/3.2.0')
  const gems = join(home, '.rvm/gems')
  ask('.ruby-version', '3.3.0')
  // The gemset is searched from the project up to the folder that names the version, here the
  // project itself, so the parent's file is out of reach.
  writeFileSync(join(dirname(project), '.ruby-gemset'), 'ignored above the version')
  ask('.ruby-gemset', 'rails7')
  expect(resolved().env).toMatchObject({
    GEM_HOME: `${gems}/ruby-3.3.0@rails7`,
    GEM_PATH: `${gems}/ruby-3.3.0@rails7:${gems}/ruby-3.3.0@global`,
    RUBY_VERSION: 'ruby-3.3.0',
  })
  // The .ruby-gemset file still says rails7, but 3.2.0 comes from rbenv and a gemset is kept only
  // for rvm's Rubies.
  ask('.ruby-version', '3.2.0')
  const left = resolved({
    GEM_HOME: `${gems}/ruby-3.3.0`,
    GEM_PATH: `${gems}/ruby-3.3.0`,
    PATH: `${home}/.rvm/rubies/ruby-3.3.0/bin:${home}/.rvm/bin:/usr/bin`,
  }).env
  expect(left).toEqual({ HOME: home, PATH: `${home}/.rbenv/versions/3.2.0/bin:${home}/.rvm/bin:/usr/bin` })
})

test('the home folder asks for nothing', () => {
  install('.rbenv/versions/3.3.0')
  // The search goes up from work/app through work and stops at home before it reads this file.
  writeFileSync(join(home, '.ruby-version'), '3.3.0')
  expect(resolved().ruby).toBeUndefined()
})
