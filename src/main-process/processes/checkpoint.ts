import { workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { serveJobs } from '#desktop/worker-jobs.ts'

const connection = new Database(workerData, { fileMustExist: true })

serveJobs({
  checkpoint: () => void connection.pragma('wal_checkpoint(PASSIVE)'),
})
