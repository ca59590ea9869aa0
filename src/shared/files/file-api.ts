import type { FileInfo } from '../channels/results.ts'

/**
 * Files by absolute path, as the main process and the window's sync engine work on them.
 * An implementation may lack the optional operations; a caller that needs one reports its absence.
 */
export interface FileApi {
  readFile(path: string): Promise<string>
  readFileBytes(path: string): Promise<Uint8Array>
  /** Fails with "unstable_file_read" when the file changes meanwhile. */
  readStableFileBytes?(path: string): Promise<Uint8Array>
  hashStableFile?(path: string): Promise<{ byteLength: number; sha256: string }>
  /** Whether the file is locked, and only the keys of its protected folder open it. */
  needsFolderKeys?(path: string): Promise<boolean>
  /** Whether the file, or its folder, is being protected, locked or opened right now, which takes several steps. */
  isBeingChanged?(path: string): Promise<boolean>
  /** Returns all folders below this one that are disks of their own and were taken out. Their files were not deleted. */
  findAwayDisks?(folder: string): Promise<string[]>
  /** Missing folders are created. Whatever happens, the file holds the old or the new text. */
  writeFile(path: string, text: string): Promise<void>
  writeFileBytes(path: string, bytes: Uint8Array): Promise<void>
  writeFileBytesNoReplace(path: string, bytes: Uint8Array): Promise<void>
  /** A folder goes with everything below it, a link alone. */
  deleteFile(path: string): Promise<void>
  removeEmptyDirectory?(path: string): Promise<void>
  removeRecoveryFolder?(path: string): Promise<{ removed: number; folderRemoved: boolean }>
  rename(from: string, to: string): Promise<void>
  /** Fails with the system's EEXIST and changes nothing when the target exists. */
  renameNoReplace?(from: string, to: string): Promise<void>
  mkdir(path: string): Promise<void>
  exists(path: string): Promise<boolean>
  /**
   * The path with the names of the disk that differ from it only in letter case or Unicode form; null when there are
   * several for one of its names. Names that the disk doesn't have stay as they are.
   */
  spelledPath?(path: string): Promise<string | null>
  isSameFile?(first: string, second: string): Promise<boolean>
  stat(path: string): Promise<FileInfo>
  readdir(path: string): Promise<FileInfo[]>
  copyFile(from: string, to: string): Promise<void>
  /** Returns all files below the folder, except links, excluded names and names that begin with ".". */
  scanDir(path: string, excludedNames?: readonly string[]): Promise<FileInfo[]>
}

export type FileOperation = keyof FileApi

export const FILE_OPERATIONS: readonly FileOperation[] = [
  'readFile',
  'readFileBytes',
  'readStableFileBytes',
  'hashStableFile',
  'needsFolderKeys',
  'isBeingChanged',
  'findAwayDisks',
  'writeFile',
  'writeFileBytes',
  'writeFileBytesNoReplace',
  'deleteFile',
  'removeEmptyDirectory',
  'removeRecoveryFolder',
  'rename',
  'renameNoReplace',
  'mkdir',
  'exists',
  'spelledPath',
  'isSameFile',
  'stat',
  'readdir',
  'copyFile',
  'scanDir',
]

/** Callers may reuse their buffers and lists at once, though the work on them waits for a lock. */
export function copyArguments(values: readonly unknown[]): unknown[] {
  return values.map((value) => {
    if (ArrayBuffer.isView(value)) {
      return new Uint8Array(value.buffer, value.byteOffset, value.byteLength).slice()
    }
    return Array.isArray(value) ? [...value] : value
  })
}
