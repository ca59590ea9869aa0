import { workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import * as sqliteVec from 'sqlite-vec'
import { createReaderJobs } from '../indexing/reader/reader-jobs.ts'
import { serveJobs } from '#desktop/worker-jobs.ts'

const connection = new Database(workerData, { readonly: true })
// Searches read most of what they need once: four times as much would not make them quicker.
connection.pragma('cache_size = -4000')
try {
  sqliteVec.load(connection)
} catch {
  // Searches by words need none.
}
serveJobs(createReaderJobs(connection))
