import type { SqlRow, SqlValue } from '#shared/channels/index.ts'
import { requireAppBridge } from './bridge.ts'

export interface RuntimeDatabase {
  query(sql: string, params?: SqlValue[]): Promise<SqlRow[]>
}

export const createRuntimeDatabase = (): RuntimeDatabase => ({
  query: (sql, params = []) => requireAppBridge().runtimeDbQuery(sql, params),
})
