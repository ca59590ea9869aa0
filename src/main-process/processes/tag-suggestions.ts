import { workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { createTagSuggestionJobs } from '../indexing/tag-suggestion-jobs.ts'
import { serveJobs } from '#desktop/worker-jobs.ts'

serveJobs(createTagSuggestionJobs(new Database(workerData, { readonly: true })))
