import { parentPort, workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import * as sqliteVec from 'sqlite-vec'
import type { ReaderAnswer, ReaderRequest } from '../indexing/reader/index-reader.ts'
import { createReaderJobs } from '../indexing/reader/reader-jobs.ts'

const connection = new Database(workerData, { readonly: true })
try {
  sqliteVec.load(connection)
} catch {
  // Searches by words need none.
}
const jobs = createReaderJobs(connection)

parentPort?.on('message', ({ id, job, args }: ReaderRequest) => {
  let answer: ReaderAnswer
  try {
    answer = { id, value: (jobs[job] as (...given: unknown[]) => unknown)(...args) }
  } catch (error) {
    answer = { id, error: error instanceof Error ? error.message : String(error) }
  }
  parentPort?.postMessage(answer)
})
