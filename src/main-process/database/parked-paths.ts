import { moved, within } from './path-ranges.ts'
import { tableExists } from './schema-version.ts'
import type { Connection } from './types.ts'

// `parked_rows` keeps rows of notes that the index lacks, such as those of excluded folders. Each row is JSON, with its
// path in the field that the row's table has for it.

const FILE = "(row ->> '$.file_path')"

export function moveParkedRows(connection: Connection, oldPath: string, newPath: string): void {
  if (!tableExists(connection, 'parked_rows')) return
  connection
    .prepare(
      `UPDATE parked_rows SET path = ${moved('path')}, row = json_replace(row, '$.path', ${moved('path')},
        '$.note_path', ${moved('path')}, '$.file_path', iif(${within(FILE)}, ${moved(FILE)}, ${FILE}))
      WHERE ${within('path')}`,
    )
    .run({ old: oldPath, new: newPath })
}
