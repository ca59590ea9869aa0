import { createHash } from 'node:crypto'

/** SHA-256 of a file's bytes, as the sync state keeps it. */
export const contentHash = (content: Uint8Array): string => createHash('sha256').update(content).digest('hex')
