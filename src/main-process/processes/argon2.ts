import { parentPort, workerData } from 'node:worker_threads'
import { argon2id } from 'hash-wasm'

/** The slow part of every password: a quarter of a second that the main process must not spend. */
const { password, salt, t, m, p, length } = workerData
const derived = await argon2id({
  password,
  salt,
  iterations: t,
  memorySize: m,
  parallelism: p,
  hashLength: length,
  outputType: 'binary',
})
parentPort?.postMessage(derived)
