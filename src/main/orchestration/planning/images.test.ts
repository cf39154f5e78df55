/*
 * Checks where imageTarget lets an image be written, against a folder whose links lead into a
 * neighbouring repository and back to the folder itself. Each row gives a path, the context and
 * whether the joined path or null is expected.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { imageTarget } from './images.ts'

const folder = makeFolder({ 'api/x': '', 'other/.git/HEAD': '', 'art/x': '' })
symlinkSync(join(folder, 'api'), join(folder, 'link'))
symlinkSync(folder, join(folder, 'self.png'))
/**
 * The same "api/sun.png" passes without a context, since "others" counts only for a workspace
 * task.
 */
const workspace = { repo: '@workspace', branch: null, others: ['api'] }

test.each([
  ['art/new/sun.png', workspace, true],
  ['api/sun.png', undefined, true],
  ['api/sun.png', workspace, false],
  ['link/sun.png', workspace, false],
  ['other/sun.png', workspace, false],
  ['self.png', workspace, true],
  ['.GIT/sun.png', undefined, false],
  ['../sun.png', undefined, false],
  ['/tmp/sun.png', undefined, false],
])('an image at %s of %j may be made: %s', (path, context, allowed) => {
  expect(imageTarget(folder, path, context)).toBe(allowed ? join(folder, path) : null)
})
