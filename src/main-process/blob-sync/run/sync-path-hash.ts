import { sha256Hex } from '#shared/sync/sha256.ts'

/** Names a path in the run's audits, which may be shown or sent. */
export const hashSyncPath = (path: string): string => sha256Hex(`sync-path:${path}`)
