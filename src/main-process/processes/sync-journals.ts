import { workerData } from 'node:worker_threads'
import { serveJobs } from '#desktop/worker-jobs.ts'
import { createJournalStore } from '../sync-host/journals/journal-store.ts'

serveJobs(createJournalStore(workerData))
