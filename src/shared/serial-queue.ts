export type SerialQueue = <Result>(job: () => Result | Promise<Result>) => Promise<Result>

/**
 * Runs jobs one after another, in the order of the calls. The caller gets the result of its job or the error, which
 * doesn't stop the next job. A job must not wait for another one of the same queue.
 */
export function createSerialQueue(): SerialQueue {
  // Holds no result, which may be large.
  let last: Promise<void> = Promise.resolve()
  return (job) => {
    const result = last.then(job)
    last = result.then(
      () => {},
      () => {},
    )
    return result
  }
}

/** A queue for each key, which exists as long as it has jobs. */
export function createKeyedQueues() {
  const queues = new Map<string, { run: SerialQueue; jobs: number }>()
  return {
    run<Result>(key: string, job: () => Result | Promise<Result>): Promise<Result> {
      const queue = queues.get(key) ?? { run: createSerialQueue(), jobs: 0 }
      queues.set(key, queue)
      queue.jobs++
      const result = queue.run(job)
      const end = () => {
        if (--queue.jobs === 0) queues.delete(key)
      }
      result.then(end, end)
      return result
    },
    isIdle: () => queues.size === 0,
  }
}
