import type { Connection } from '../types.ts'

export interface AuditLogRow {
  id: number
  timestamp: number
  table_name: string
  operation: string
  row_id: string | null
  source: string
  details: string | null
}

export function createAuditLogRepository(connection: Connection) {
  const newest = connection.prepare<[Record<string, string | number | null>], AuditLogRow>(`
    SELECT * FROM audit_log
    WHERE (@table IS NULL OR table_name = @table) AND (@rowId IS NULL OR row_id = @rowId)
    ORDER BY id DESC LIMIT @limit`)
  const all = connection.prepare<[], AuditLogRow>('SELECT * FROM audit_log ORDER BY id')
  const clear = connection.prepare('DELETE FROM audit_log')

  return {
    getAuditLog: ({ limit = 200, table, rowId }: { limit?: number; table?: string; rowId?: string } = {}) =>
      newest.all({ limit, table: table || null, rowId: rowId || null }),
    exportAuditLog: (): AuditLogRow[] => all.all(),
    clearAuditLog: (): void => void clear.run(),
  }
}
