import { defineConfig } from 'vitest/config'
import { closingLine } from '../support/closingLine.ts'

/** For `npm run agents`, which installs the programs and takes the network away. */
export default defineConfig({
  test: {
    root: 'tests/realAgents',
    include: ['*.card.ts'],
    reporters: ['default', closingLine],
    globalSetup: '../support/temporaryFolder.ts',
    hookTimeout: 60_000,
  },
})
