import {
  anyPath,
  PARKED_COLUMNS,
  type ParkedColumn,
  parkStatements,
  pathsBelow,
  unparkStatements,
} from '#shared/database/index.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'

/** To be run before the tables are emptied for another vault. */
export async function parkRows(db: RuntimeDatabase): Promise<void> {
  const columns = await db.query<ParkedColumn>(PARKED_COLUMNS)
  await db.batch(parkStatements(columns, anyPath).map((statement) => ({ kind: 'run', ...statement })))
}

/** Into empty tables. */
export async function unparkRows(db: RuntimeDatabase, vault: string): Promise<void> {
  const columns = await db.query<ParkedColumn>(PARKED_COLUMNS)
  await db.batch(unparkStatements(columns, pathsBelow(vault)).map((statement) => ({ kind: 'run', ...statement })))
}
