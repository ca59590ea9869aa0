import type { Connection } from '../database/index.ts'
import { callJobs } from './worker-jobs.ts'

/** SQLite's own measure, in pages. */
const USUAL = 1000
const NOTES_BETWEEN = 2000

export type Checkpoints = ReturnType<typeof createCheckpoints>

/**
 * While a vault is indexed, SQLite would stop every few notes to carry what was written from its log into the database
 * and wait for the disk. A worker does that beside the writing; only what came meanwhile is left for this thread.
 */
export function createCheckpoints(connection: Connection) {
  const { checkpoint, close } = callJobs<{ checkpoint(): void }>('checkpoint', connection.name, ['checkpoint'])
  let running: Promise<void> | null = null
  let written = 0

  async function run(): Promise<void> {
    await checkpoint()
    if (connection.open) connection.pragma('wal_checkpoint(PASSIVE)')
  }

  return {
    /** Call it after each group of notes. */
    wrote(notes: number): void {
      if (connection.memory) return
      if (written === 0) connection.pragma('wal_autocheckpoint = 0')
      written += notes
      if (running || written < NOTES_BETWEEN) return
      written = 1
      running = run()
        .catch((error) => console.warn('[Database] A checkpoint failed:', error))
        .finally(() => (running = null))
    },
    async end(): Promise<void> {
      if (written === 0) return
      written = 0
      connection.pragma(`wal_autocheckpoint = ${USUAL}`)
      await running
      close()
    },
  }
}
