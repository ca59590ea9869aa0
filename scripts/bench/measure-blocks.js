// Loaded into the main process before everything else. Records how long the event loop was blocked. The parent process
// gets the result by sending a message, or names a file for it.
import { appendFileSync } from 'node:fs'

const file = process.env.BENCH_BLOCKS
let blocks = []
let last = performance.now()

// Helper processes inherit this import, but only the main process is measured.
if (process.argv[1]?.endsWith('main.js')) {
  setInterval(() => {
    const now = performance.now()
    // Timers are a little late even in an idle process.
    if (now - last > 3) {
      if (file) appendFileSync(file, `${now - last - 1}\n`)
      else blocks.push(now - last - 1)
    }
    last = now
  }, 1).unref()

  process.on('message', (message) => {
    if (message !== 'blocks') return
    process.send(blocks)
    blocks = []
  })
  process.channel?.unref()
}
