import { workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { serveJobs } from '#desktop/worker-jobs.ts'

const connection = new Database(workerData, { fileMustExist: true })

serveJobs({
  checkpoint: () => void connection.pragma('wal_checkpoint(PASSIVE)'),
  /** Returns false while a reader keeps the log, which still holds old pages. */
  writeAnew() {
    connection.exec('VACUUM')
    return (connection.pragma('wal_checkpoint(TRUNCATE)') as { busy: number }[])[0]!.busy === 0
  },
})
