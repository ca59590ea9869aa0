/** One entry of a folder, described without following a link. */
export interface FileInfo {
  name: string
  /** With forward slashes. */
  path: string
  isDirectory: boolean
  isSymbolicLink: boolean
  modified: Date
  created: Date
  size: number
  /** Changes with the entry's identity, mode, size or times. */
  changeToken: string
}

export type SqlValue = null | string | number | bigint | Uint8Array
export type SqlRow = Record<string, SqlValue>
export interface RunResult {
  changes: number
  lastInsertRowid: number
}
