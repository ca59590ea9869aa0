import type { Connection } from '../database/index.ts'
import { callJobs } from '#desktop/worker-jobs.ts'

/** SQLite's own measure, in pages. */
const USUAL = 1000
const GROUPS_BETWEEN = 12

export type Checkpoints = ReturnType<typeof createCheckpoints>

/**
 * SQLite would stop the program after every few notes to copy what was written from its log into the database. While many
 * notes are indexed, a worker does that.
 */
export function createCheckpoints(connection: Connection) {
  const { checkpoint, close } = callJobs<{ checkpoint(): void }>('checkpoint', connection.name, ['checkpoint'])
  let groups = 0
  let copying: Promise<void> | undefined

  async function copyLog(): Promise<void> {
    await copying
    await checkpoint().catch((error) => console.warn('[Database] A checkpoint failed:', error))
  }

  return {
    /** Wait for it after each group of notes. */
    async wrote(): Promise<void> {
      if (connection.memory || !connection.open) return
      if (groups++ === 0) connection.pragma('wal_autocheckpoint = 0')
      // Most of the log is copied beside the writing. SQLite begins it anew only once all of it is copied.
      if (groups % GROUPS_BETWEEN === GROUPS_BETWEEN / 2) copying = copyLog()
      if (groups % GROUPS_BETWEEN === 0) await copyLog()
    },
    async end(): Promise<void> {
      if (groups === 0) return
      groups = 0
      await copyLog()
      if (connection.open) connection.pragma(`wal_autocheckpoint = ${USUAL}`)
      await close()
    },
  }
}
