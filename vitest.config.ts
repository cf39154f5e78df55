import { defineConfig } from 'vitest/config'
import { closingLine } from './tests/support/closingLine.ts'

export default defineConfig({
  test: {
    reporters: ['dot', closingLine],
    globalSetup: 'tests/support/temporaryFolder.ts',
    projects: [
      { test: { name: 'unit', include: ['src/**/*.test.{ts,tsx}'] } },
      {
        test: {
          name: 'app',
          include: ['tests/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
