/** An entry of a folder. Links are not followed. */
export interface FileInfo {
  name: string
  /** With forward slashes. */
  path: string
  isDirectory: boolean
  isSymbolicLink: boolean
  modified: Date
  created: Date
  size: number
  /** Changes whenever the entry's identity, mode, size or times change. */
  changeToken: string
}

export type SqlValue = null | string | number | bigint | Uint8Array
export type SqlRow = Record<string, SqlValue>
export interface RunResult {
  changes: number
  lastInsertRowid: number
}
