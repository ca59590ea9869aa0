import { serveJobs } from '#desktop/worker-jobs.ts'
import { deriveArgon2 } from '#shared/sync/argon2.ts'

/** The slow part of every password: a quarter of a second that the main process must not spend. */
serveJobs({ argon2id: deriveArgon2 })
