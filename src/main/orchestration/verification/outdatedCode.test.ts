/*
 * Sets up a small repository with one made file that git ignores, and asks `codeToMake` whether it
 * is out of date after given changes. Each row holds the path of the made file, its own text, the
 * files that may make it, and the sources whose change has to count. Everything else is claimed as
 * changed in one go and must lead to nothing, then each source is tried alone.
 */
import { expect, test } from 'vitest'
import { makeRepo } from '../../../../tests/support/repos.ts'
import { foldersToLend } from '../../git/worktrees/lent/folders.ts'
import { codeToMake } from './outdatedCode.ts'

const GENERATED = 'src/generated/user.ts'
/**
 * `src/main.ts` uses the generated code, while `eslint.config.js` only names its folder and, as
 * its name has "lint" in it, is not taken for a maker.
 */
const FILES = {
  '.gitignore': 'generated\n*_pb2.py\n*.pb.go\nlocal_settings.py\ncoverage\n',
  'src/main.ts': "import { User } from './generated/user'\nimport './style.css'\nimport data from './data.json'\n",
  'app/main.py': 'from app import shop_user_pb2, local_settings\n',
  'main.go': 'import (\n\t"shop/pb"\n)\n',
  'eslint.config.js': "export default [{ ignores: ['src/generated'] }]\n",
  'pb/doc.go': '',
}

test.each<[string, string, string, Readonly<Record<string, string>>, readonly string[]]>([
  ['by its program', GENERATED, '', { 'make.js': "write('src/generated', read('user.txt'))" }, ['user.txt', 'make.js']],
  ['by settings', GENERATED, '', { 'gen.yaml': 'in: api.yaml\nout: ./src/generated/\n' }, ['api.yaml', 'gen.yaml']],
  [
    'from a folder',
    GENERATED,
    '',
    { 'gen.yaml': 'in: schema/\nout: ./src/generated/\n' },
    ['schema/user.json', 'gen.yaml'],
  ],
  ['as its schema says', GENERATED, '', { 'user.prisma': 'output = "../src/generated"' }, ['user.prisma']],
  ['as it says itself', 'app/shop_user_pb2.py', '# source: shop-user.proto', {}, ['proto/shop-user.proto']],
  ['beside other code', 'pb/user.pb.go', '// source: user.proto', {}, ['proto/user.proto']],
  ['of nothing', 'app/local_settings.py', 'DEBUG = 1', { 'settings.yaml': 'main: app/main.py' }, []],
  ['for people', 'coverage/user.ts', 'user.txt', { 'test.js': "report('coverage', 'user.txt')" }, []],
])(
  'code that is made %s is to be made anew only after its sources have changed',
  async (_how, made, text, makers, sources) => {
    const others = ['src/style.css', 'src/data.json', 'user.txt', ...Object.keys({ ...FILES, ...makers })]
    const repo = makeRepo({ ...FILES, ...makers })
    repo.write({ [made]: text })
    const folders = await foldersToLend(repo.path)
    // Changes are claimed, not made: `api.yaml` is never written here, so its name alone has to
    // match.
    const namedAfter = async (...changed: readonly string[]): Promise<boolean> =>
      (await codeToMake(repo.path, async () => changed, folders)).length > 0
    expect(await namedAfter(...others.filter((file) => !sources.includes(file)))).toBe(false)
    // One at a time, so that no source hides behind another. The pair shows which file failed.
    for (const file of sources) expect([file, await namedAfter(file)]).toEqual([file, true])
  },
)
