import type { FileInfo } from '#shared/channels/index.ts'
import { requireAppBridge } from './bridge.ts'

/** Files of the vault, by absolute path; the main process rejects paths outside it. */
export interface FsDriver {
  readFile(path: string): Promise<string>
  /** Null for each that can't be read. */
  readFiles(paths: string[]): Promise<(string | null)[]>
  /** Throws EEXIST for a note that exists; `rewriteNote` changes it. */
  writeFile(path: string, text: string): Promise<void>
  /** Undefined if the driver supports only text. */
  writeFileBytes?(path: string, bytes: Uint8Array): Promise<void>
  deleteFile(path: string): Promise<void>
  rename(oldPath: string, newPath: string): Promise<void>
  mkdir(path: string): Promise<void>
  exists(path: string): Promise<boolean>
  isSameFile?(path: string, other: string): Promise<boolean>
  /** The known files of the same folder whose names look the same. */
  lookAlikes?(path: string): string[]
  stat(path: string): Promise<FileInfo>
  readdir(path: string): Promise<FileInfo[]>
  /** Throws EEXIST if the target exists. */
  copyFile(source: string, target: string): Promise<void>
  scanDir(path: string, skippedNames?: string[]): Promise<FileInfo[]>
}

export const createFsDriver = (): FsDriver => ({
  readFile: async (path) => requireAppBridge().runtimeFsReadFile(path),
  readFiles: async (paths) => requireAppBridge().runtimeFsReadFiles(paths),
  writeFile: async (path, text) => requireAppBridge().runtimeFsWriteFile(path, text),
  deleteFile: async (path) => requireAppBridge().runtimeFsDeleteFile(path),
  rename: async (oldPath, newPath) => requireAppBridge().runtimeFsRename(oldPath, newPath),
  mkdir: async (path) => requireAppBridge().runtimeFsMkdir(path),
  exists: async (path) => requireAppBridge().runtimeFsExists(path),
  isSameFile: async (path, other) => requireAppBridge().runtimeFsIsSameFile(path, other),
  stat: async (path) => requireAppBridge().runtimeFsStat(path),
  readdir: async (path) => requireAppBridge().runtimeFsReaddir(path),
  copyFile: async (source, target) => requireAppBridge().runtimeFsCopyFile(source, target),
  scanDir: async (path, skippedNames) => requireAppBridge().runtimeFsScanDir(path, skippedNames),
})
