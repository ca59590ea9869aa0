import { setTimeout as delay } from 'node:timers/promises'

/** The time from each frame to the next, whatever has held it up: scripts, layout, or drawing that lags behind. */
export async function framesOf(page, work) {
  const watch = await page.evaluateHandle(() => {
    const watch = { frames: [], isOver: false }
    let last
    requestAnimationFrame(function next() {
      const now = performance.now()
      if (last) watch.frames.push(now - last)
      last = now
      if (!watch.isOver) requestAnimationFrame(next)
    })
    return watch
  })
  await delay(100)
  await work()
  // What the last key has set off belongs to it.
  await delay(400)
  const frames = await watch.evaluate((watch) => {
    watch.isOver = true
    return new Promise((resolve) => requestAnimationFrame(() => resolve(watch.frames)))
  })
  return frames.toSorted((one, other) => one - other)
}
