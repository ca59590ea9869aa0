import { listVault } from '../indexing/list-vault.ts'
import { serveJobs } from '../indexing/worker-jobs.ts'

serveJobs({ listVault })
