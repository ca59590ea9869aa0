import { parseNotes } from '../indexing/parse-note.ts'
import { serveJobs } from '#desktop/worker-jobs.ts'

serveJobs({ parseNotes })
