import { rmSync } from 'node:fs'
import { workerData } from 'node:worker_threads'

// While the engine works, its thread hears of nothing. When the program that waits for the text was killed, this one ends
// it, and removes the recording that would stay in the temporary folder.

const { parent, recording } = workerData as { parent: number; recording: string }

setInterval(() => {
  try {
    process.kill(parent, 0)
  } catch {
    rmSync(recording, { force: true })
    process.kill(process.pid, 'SIGKILL')
  }
}, 500)
