export interface FileOperationResult {
  success: boolean
  error?: string
  /** The error's code, which is EEXIST if the name is taken. */
  code?: string
  /** The path of a created note. */
  path?: string
  /** The new path after a rename or move. */
  newPath?: string
  /** The file name of a quick capture. */
  fileName?: string
}
