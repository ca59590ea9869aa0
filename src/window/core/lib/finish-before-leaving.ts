import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'

const running = new Set<Promise<unknown>>()

/** What the user has asked for is done before the page goes. Returns the same work. */
export function finishBeforeLeaving<Work extends Promise<unknown>>(work: Work): Work {
  running.add(work)
  const forget = () => running.delete(work)
  work.then(forget, forget)
  return work
}

// Unit tests have no page.
if (typeof addEventListener === 'function') {
  addEventListener(SAVE_EVENT, (event) => {
    const { path, wait } = (event as CustomEvent<SaveRequest>).detail
    // Whoever asked for the work hears of its failure.
    if (path === undefined) wait(Promise.allSettled(running))
  })
}
