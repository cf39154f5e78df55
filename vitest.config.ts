import { defineConfig } from 'vitest/config'
import { closingLine } from './tests/support/closingLine.ts'

/** Only what hangs ever meets them. On a busy machine everything takes many times as long as on a quiet one. */
const limits = { testTimeout: 180_000, hookTimeout: 180_000, expect: { poll: { timeout: 50_000 } } }

export default defineConfig({
  test: {
    reporters: ['dot', closingLine],
    // Many tests provoke errors that the log tells of.
    silent: 'passed-only',
    globalSetup: 'tests/support/temporaryFolder.ts',
    projects: [
      { test: { name: 'unit', include: ['src/**/*.test.{ts,tsx}'], ...limits } },
      {
        test: {
          name: 'app',
          include: ['tests/**/*.test.ts'],
          ...limits,
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
