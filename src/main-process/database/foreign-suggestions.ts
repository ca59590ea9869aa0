import { getTransactionScope } from './index-scope.ts'
import type { Connection } from './types.ts'

const DONE = 'foreignSuggestionsDropped'
const ROWS_IN_A_TURN = 5000

const DROP = `
  DELETE FROM auto_tags WHERE id > ? AND id <= ? AND confirmed IS NULL AND source IN ('propagation', 'cooccurrence')
    AND tag NOT IN (SELECT name FROM tags)`

/** Earlier versions suggested the tags of one vault for the notes of the next. This removes such suggestions once. */
export async function dropForeignSuggestions(connection: Connection): Promise<void> {
  const { step } = getTransactionScope(connection)
  const ask = (sql: string, ...params: string[]) =>
    connection
      .prepare<string[], unknown>(sql)
      .pluck()
      .get(...params)
  if (ask('SELECT 1 FROM preferences WHERE key = ?', DONE)) return
  const last = Number(ask('SELECT max(id) FROM auto_tags') ?? 0)
  for (let from = 0; from < last && connection.open; from += ROWS_IN_A_TURN)
    await step(() => void (connection.open && connection.prepare(DROP).run(from, from + ROWS_IN_A_TURN)))
  await step(() => {
    if (connection.open)
      connection.prepare("INSERT OR REPLACE INTO preferences (key, value) VALUES (?, 'true')").run(DONE)
  })
}
