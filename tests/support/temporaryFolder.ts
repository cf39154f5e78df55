import { mkdtempSync, rmSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Stand-ins for the programs of the desktop. */
export const STAND_INS = join(import.meta.dirname, 'bin')

/**
 * Gives all tests of a run one temporary folder, which goes with whatever they and their programs have left in it, and
 * stand-ins for the programs of the desktop: nobody answers dialogs, and no test may touch the developer's own keychain.
 */
export default function makeTemporaryFolder(): void {
  // Not in the system's own one, whose long path on macOS would leave too little room for those of sockets.
  const folder = mkdtempSync('/tmp/tests-')
  process.env['TMPDIR'] = folder
  process.env['TEST_DESKTOP'] = folder
  process.env['PATH'] = [STAND_INS, process.env['PATH']].join(delimiter)
  process.once('exit', () => {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    } catch (error) {
      // A program that still writes there must not turn a good run into a failure.
      console.warn('Could not remove the temporary folder of the tests', error)
    }
  })
}
