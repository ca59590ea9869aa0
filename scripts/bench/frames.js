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

/** How long each key that is pressed meanwhile takes to be painted. */
export async function keysOf(page, work) {
  const watch = await page.evaluateHandle(() => {
    const watch = { times: [], stop: () => removeEventListener('keydown', begin, true) }
    const { port1, port2 } = new MessageChannel()
    const pressed = []
    port1.onmessage = () => watch.times.push(...pressed.splice(0).map((time) => performance.now() - time))
    function begin({ timeStamp }) {
      pressed.push(timeStamp)
      requestAnimationFrame(() => port2.postMessage(null))
    }
    addEventListener('keydown', begin, true)
    return watch
  })
  await work()
  // The last key's frame.
  await delay(200)
  const times = await watch.evaluate((watch) => {
    watch.stop()
    return watch.times
  })
  return times.toSorted((one, other) => one - other)
}
