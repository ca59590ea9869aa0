import { request } from './define.ts'

export interface FindInFilesRequest {
  query: string
  useRegex: boolean
  caseSensitive: boolean
  /** Absolute paths, searched in this order. */
  filePaths: string[]
}

export interface FindMatch {
  /** From 1. */
  lineNumber: number
  lineContent: string
  /** Offsets in the line, in UTF-16 code units; the end is exclusive. */
  matchStart: number
  matchEnd: number
  /** The lines before and after it; empty at the start and end of the file. */
  contextBefore: string
  contextAfter: string
}

export interface FileMatches {
  filePath: string
  fileName: string
  matchCount: number
  matches: FindMatch[]
}

export interface FindInFilesResult {
  /** Only files with a match. */
  results: FileMatches[]
  totalMatches: number
  totalFiles: number
  /** In milliseconds. */
  searchTime: number
  wasCancelled: boolean
}

/** Find in files. */
export const searchChannels = {
  findInFiles: request<(request: FindInFilesRequest) => FindInFilesResult>()('find-in-files'),
  cancelFindInFiles: request<() => void>()('cancel-find-in-files'),
}
