/** A load that took a second is followed by this many seconds without one. */
const REST = 5

/** Many changes at once are one load. Loads keep a distance, which grows with what they cost. */
export function throttledReload(load: () => unknown, { pause = 0, every }: { pause?: number; every: number }) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let next = -Infinity
  let isLoading = false
  let isWanted = false

  async function run(): Promise<void> {
    timer = undefined
    isLoading = true
    const started = performance.now()
    try {
      await load()
    } finally {
      const ended = performance.now()
      next = Math.max(started + every, ended + REST * (ended - started))
      isLoading = false
      if (isWanted) request()
    }
  }

  function request(): void {
    isWanted = isLoading
    if (!isLoading) timer ??= setTimeout(run, Math.max(pause, next - performance.now()))
  }

  return {
    request,
    cancel(): void {
      clearTimeout(timer)
      timer = undefined
      isWanted = false
    },
  }
}
