interface Exhaustion {
  now(): number
  setExhausted(at: number): void
  scheduleHttpCatchup(): void
}

/** However often the blob engine's live connection gives up, one sync makes up for what it missed. */
export function createReconnectCatchup() {
  let isScheduled = false
  const release = () => void (isScheduled = false)
  return {
    /** Returns whether a sync was asked for. */
    onReconnectExhausted({ now, setExhausted, scheduleHttpCatchup }: Exhaustion): boolean {
      if (isScheduled) return false
      isScheduled = true
      setExhausted(now())
      scheduleHttpCatchup()
      return true
    },
    /** A sync has ended. */
    completeHttpCatchup: release,
    /** The connection is back, or the user asked for a sync. */
    reset: release,
  }
}
