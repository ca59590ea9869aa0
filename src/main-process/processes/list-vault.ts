import { countUnlisted, listVault, timesOfFiles } from '../indexing/list-vault.ts'
import { lookAt, timesOf } from '../indexing/look-at.ts'
import { serveJobs } from '#desktop/worker-jobs.ts'

serveJobs({ countUnlisted, listVault, lookAt, timesOf, timesOfFiles })
