import { closeSync, fstatSync, openSync, readdirSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { asRecord, type JsonRecord } from '../../../shared/json.ts'

/** The end of a session's file that is searched. Codex notes the figures after each answer of the model. */
const TAIL_BYTES = 4 * 1024 * 1024

const DAY_MS = 86_400_000

/** The tokens that a session has used so far, as Codex itself has noted them; empty when it can't be found. */
export function codexSessionUsage(home: string, sessionId: string): JsonRecord {
  try {
    const file = sessionFile(home, sessionId)
    const lines = file === undefined ? [] : readTail(file).split('\n')
    const last = lines.findLast((line) => line.includes('"total_token_usage"'))
    if (last === undefined) return {}
    return asRecord(asRecord(asRecord(asRecord(JSON.parse(last))['payload'])['info'])['total_token_usage'])
  } catch {
    return {}
  }
}

/** Sessions lie in folders by the local day of their beginning, which their id tells too. */
function sessionFile(home: string, sessionId: string): string | undefined {
  const began = Number.parseInt(sessionId.replaceAll('-', '').slice(0, 12), 16)
  for (const time of [began, began - DAY_MS, began + DAY_MS]) {
    const [year = '', month = '', day = ''] = new Date(time).toISOString().slice(0, 10).split('-')
    const folder = join(home, 'sessions', year, month, day)
    const name = entriesOf(folder).find((entry) => entry.endsWith(`-${sessionId}.jsonl`))
    if (name !== undefined) return join(folder, name)
  }
  return undefined
}

function entriesOf(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function readTail(path: string): string {
  const file = openSync(path, 'r')
  try {
    const { size } = fstatSync(file)
    const tail = Buffer.alloc(Math.min(size, TAIL_BYTES))
    return tail.toString('utf8', 0, readSync(file, tail, 0, tail.length, size - tail.length))
  } finally {
    closeSync(file)
  }
}
