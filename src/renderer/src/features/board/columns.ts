import { COLUMNS } from '../../../../shared/settings.ts'
import type { TaskColumn } from '../../../../shared/types.ts'
import { columnIds } from '../../lib/boardOrder.ts'
import type { TaskMap } from '../../store/state.ts'

/** The ids of the cards in each column, from top to bottom. */
export type Columns = Readonly<Record<TaskColumn, readonly string[]>>

/**
 * Reads the columns of a project again and again, and gives the same lists until a card changes its place. A drag makes
 * the core tell of every card in the column.
 */
export function followColumns(projectId: string): (tasks: TaskMap) => Columns {
  let last: Columns = { backlog: [], in_progress: [], review: [], done: [] }
  return (tasks) => {
    const read = (column: TaskColumn): readonly string[] => {
      const ids = columnIds(tasks, projectId, column)
      const before = last[column]
      return ids.length === before.length && ids.every((id, at) => id === before[at]) ? before : ids
    }
    const now = {
      backlog: read('backlog'),
      in_progress: read('in_progress'),
      review: read('review'),
      done: read('done'),
    }
    if (COLUMNS.some(({ id }) => now[id] !== last[id])) last = now
    return last
  }
}

/** The column that an id names or holds. */
export function columnOf(columns: Columns, id: string): TaskColumn | undefined {
  return COLUMNS.find((column) => column.id === id || columns[column.id].includes(id))?.id
}

/** The columns while a card is held over something. Within a column the cards make room without changing places. */
export function hold(columns: Columns, card: string, over: string): Columns {
  const from = columnOf(columns, card)
  const to = columnOf(columns, over)
  if (!from || !to || from === to) return columns
  const place = to === 'done' ? 0 : columns[to].indexOf(over)
  return {
    ...columns,
    [from]: columns[from].filter((id) => id !== card),
    [to]: columns[to].toSpliced(place < 0 ? columns[to].length : place, 0, card),
  }
}

/** An order that was made during a drag, with the cards that have come into the column and gone from it meanwhile. */
export function catchUp(order: readonly string[], now: readonly string[], card: string): readonly string[] {
  const kept = order.filter((id) => id === card || now.includes(id))
  return now.reduce<readonly string[]>((ids, id, at) => {
    const above = now[at - 1]
    return ids.includes(id) ? ids : ids.toSpliced(above === undefined ? 0 : ids.indexOf(above) + 1, 0, id)
  }, kept)
}

/** The column under a dropped card, in its new order. What was finished last stays on top of Done. */
export function drop(columns: Columns, card: string, over: string, origin: TaskColumn): readonly string[] {
  const column = columnOf(columns, card)
  if (!column) return []
  const ids = columns[column]
  const place = ids.indexOf(over)
  if (place < 0 || (column === 'done' && origin !== 'done')) return ids
  return ids.toSpliced(ids.indexOf(card), 1).toSpliced(place, 0, card)
}
