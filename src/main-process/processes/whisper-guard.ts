import { rmSync } from 'node:fs'
import { workerData } from 'node:worker_threads'

// The engine blocks the main thread of its process. So this worker checks whether the program that waits for the text
// still runs. If that program was killed, the worker deletes the recording from the temporary folder and ends the
// process.

const { parent, recording } = workerData as { parent: number; recording: string }

setInterval(() => {
  try {
    process.kill(parent, 0)
  } catch {
    rmSync(recording, { force: true })
    process.kill(process.pid, 'SIGKILL')
  }
}, 500)
