import { MOST_SYNC_ITEMS } from '../sync-size.ts'
import type { FileInfo } from '../../channels/results.ts'

export const FOUNDATION_FILE_LIMITS = {
  /** This is also the size of the largest file that can be created. */
  maxReadBytes: 10 * 1024 * 1024,
  maxDirectoryEntries: MOST_SYNC_ITEMS,
  /** Requests that execute at once; the window must not send a fifth. */
  maxConcurrentCalls: 4,
  maxOpenRoots: 32,
} as const

/** The codes of failed requests for files. They are all that the error's message holds. */
export const FILE_REQUEST_FAILED = 'file_native_operation_failed'
export const FOLDER_TOO_LARGE = 'directory_read_limit'

const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}'

/** The end of the path of a folder that holds what sync has displaced; no other can be removed with its files. */
export const RECOVERY_FOLDER_PATTERN = new RegExp(`/\\.yorv/sync-foundation/${UUID}/(intents|resolutions)/${UUID}$`)

/** A request for files, inside the folder of its lease. Paths are absolute. */
export type FileCommand =
  | {
      kind:
        | 'read'
        | 'readStable'
        | 'hashStable'
        | 'needsFolderKeys'
        | 'isBeingChanged'
        | 'awayDisks'
        | 'exists'
        | 'spell'
        | 'stat'
        | 'list'
        | 'mkdir'
        | 'removeEmpty'
        | 'removeRecovery'
      path: string
    }
  | { kind: 'create'; path: string; bytes: Uint8Array }
  | { kind: 'move'; from: string; to: string }

/** Times in milliseconds. */
export type WireFileInfo = Omit<FileInfo, 'modified' | 'created'> & { modified: number; created: number }
