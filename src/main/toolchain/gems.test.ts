/*
 * Gives a checkout Bundler settings and its worktree none, then checks what withCheckoutGems
 * carries over.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { withCheckoutGems } from './gems.ts'

test('Bundler looks in a task’s worktree for the gems that the main checkout has', () => {
  const checkout = makeFolder({
    '.bundle/config':
      '---\nBUNDLE_PATH: "vendor/bundle"\nBUNDLE_WITHOUT: "production:staging"\nBUNDLE_GEMS__ACME__DEV: "me:secret"\n',
    '.kivo/worktrees/task/Gemfile': '',
  })
  // The noted path replaces /other and is resolved against the checkout, not the worktree.
  // SETTING_RE passes over the credentials, so they stay out of the environment.
  expect(withCheckoutGems(join(checkout, '.kivo/worktrees/task'), { BUNDLE_PATH: '/other' })).toEqual({
    BUNDLE_PATH: join(checkout, 'vendor/bundle'),
    BUNDLE_WITHOUT: 'production:staging',
  })
  expect(withCheckoutGems(checkout, {})).toEqual({})
})
