import { workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import * as sqliteVec from 'sqlite-vec'
import { addTextFunctions } from '../database/text-functions.ts'
import { createReaderJobs } from '../indexing/reader/reader-jobs.ts'
import { serveJobs } from '#desktop/worker-jobs.ts'

const connection = new Database(workerData, { readonly: true })
// Searches read most pages only once, so a larger cache would not make them faster.
connection.pragma('cache_size = -4000')
addTextFunctions(connection)
try {
  sqliteVec.load(connection)
} catch {
  // Searches by words don't need the vector extension.
}
serveJobs(createReaderJobs(connection))
