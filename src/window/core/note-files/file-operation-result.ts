export interface FileOperationResult {
  success: boolean
  error?: string
  /** Of the error; EEXIST when the name is taken. */
  code?: string
  /** Of a created note. */
  path?: string
  /** After a rename or move. */
  newPath?: string
  /** Of a quick capture. */
  fileName?: string
}
