import { availableParallelism, loadavg } from 'node:os'

/** These leave the machine to its user. */
export const FEW_THREADS = 2
/** What the system tells of its load is the mean of the last minute. */
const LOAD_LASTS_MS = 60_000

/** Up to half of the processors, as far as nobody else needs them. */
export function countSpareThreads(own: number, load: number, processors: number): number {
  const spare = Math.floor(processors - Math.max(0, load - own))
  return Math.max(FEW_THREADS, Math.min(spare, Math.floor(processors / 2)))
}

/** How many threads the model gets. While it has many texts to read, that changes once a minute at most. */
export function createThreadChoice(): (isOneOfMany: boolean) => number {
  let threads = FEW_THREADS
  let chosenAt = -Infinity
  return (isOneOfMany) => {
    if (!isOneOfMany) {
      threads = FEW_THREADS
      chosenAt = -Infinity
    } else if (performance.now() - chosenAt > LOAD_LASTS_MS) {
      threads = countSpareThreads(threads, loadavg()[0]!, availableParallelism())
      chosenAt = performance.now()
    }
    return threads
  }
}
