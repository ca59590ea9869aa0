import { argon2id } from 'hash-wasm'
import { serveJobs } from '#desktop/worker-jobs.ts'
import type { CryptoPrimitives } from '#shared/sync/index.ts'

/** The slow part of every password: a quarter of a second that the main process must not spend. */
const derive: CryptoPrimitives['argon2id'] = (password, salt, { t, m, p, length }) =>
  argon2id({ password, salt, iterations: t, memorySize: m, parallelism: p, hashLength: length, outputType: 'binary' })

serveJobs({ argon2id: derive })
