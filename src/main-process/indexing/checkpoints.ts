import type { Connection } from '../database/index.ts'
import { callJobs } from '#desktop/worker-jobs.ts'

/** SQLite's own measure, in pages. */
const USUAL = 1000
const NOTES_BETWEEN = 5000

export type Checkpoints = ReturnType<typeof createCheckpoints>

/**
 * While a vault is indexed or its words are merged, SQLite would stop every few notes to carry what was written from its log into the database
 * and wait for the disk. A worker does that beside the writing; for what came meanwhile, the writing pauses.
 */
export function createCheckpoints(connection: Connection) {
  const { checkpoint, close } = callJobs<{ checkpoint(): void }>('checkpoint', connection.name, ['checkpoint'])
  let running: Promise<void> | null = null
  let written = 0
  let isRestDue = false

  /** SQLite goes back to its own ways when the worker cannot help. */
  const run = () =>
    checkpoint().catch((error) => {
      console.warn('[Database] A checkpoint failed:', error)
      if (connection.open) connection.pragma(`wal_autocheckpoint = ${USUAL}`)
    })

  return {
    /** Wait for it after each group of notes. */
    async wrote(notes: number): Promise<void> {
      if (connection.memory || !connection.open) return
      if (written === 0) connection.pragma('wal_autocheckpoint = 0')
      written += notes
      if (isRestDue) {
        isRestDue = false
        // Once the whole log is copied into the database, SQLite starts the log again from its beginning.
        await run()
      } else if (!running && written > NOTES_BETWEEN) {
        written = 1
        running = run().then(() => {
          running = null
          isRestDue = true
        })
      }
    },
    async end(): Promise<void> {
      if (written === 0) return
      await running
      await run()
      written = 0
      isRestDue = false
      if (connection.open) connection.pragma(`wal_autocheckpoint = ${USUAL}`)
      await close()
    },
  }
}
