export interface FileOperationResult {
  success: boolean
  error?: string
  /** Of a created note. */
  path?: string
  /** After a rename or move. */
  newPath?: string
  /** Of a quick capture. */
  fileName?: string
}
