import { availableParallelism, loadavg } from 'node:os'

const MOST_THREADS = 4

/**
 * How many threads a model should use now. They wait for each other at every step: on a busy machine four of them can
 * take a hundred times as long as one.
 */
export const countFreeThreads = (): number =>
  Math.min(MOST_THREADS, Math.max(1, Math.floor(availableParallelism() - loadavg()[0]!)))
