import { openConnection } from './open-connection.ts'
import type { Connection } from './types.ts'

export interface IndexDatabase {
  /** The one connection. */
  getDb(): Connection
}

export function openIndexDatabase(file: string): IndexDatabase {
  const connection = openConnection(file)
  return { getDb: () => connection }
}

export { getTransactionScope } from './index-scope.ts'
export type * from './types.ts'
