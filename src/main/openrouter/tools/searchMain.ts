/** Searches files for a hosted model: is told what for on its input, prints the tool's outcome as JSON, and ends. */
import { readFileSync } from 'node:fs'
import { runInNewContext } from 'node:vm'
import { searchFiles, type SearchRequest } from './search.ts'

/** Whoever started this has given up by then, or is no more. No timer could end a pattern that never ends. */
const TIME_LIMIT = 15_000

const search = (): string => JSON.stringify(searchFiles(JSON.parse(readFileSync(0, 'utf8')) as SearchRequest))

process.stdout.write(runInNewContext('search()', { search }, { timeout: TIME_LIMIT }) as string)
