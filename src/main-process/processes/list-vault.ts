import { countUnlisted, listVault, lookAt } from '../indexing/list-vault.ts'
import { serveJobs } from '#desktop/worker-jobs.ts'

serveJobs({ countUnlisted, listVault, lookAt })
