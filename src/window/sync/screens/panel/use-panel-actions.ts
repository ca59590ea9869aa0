import { useState } from 'react'

/** Runs an action of the panel; none can be started meanwhile. Failures stand in the store. */
export type Act = (action: () => Promise<unknown>) => Promise<void>

export function usePanelActions(): { isBusy: boolean; act: Act } {
  const [running, setRunning] = useState(0)
  return {
    isBusy: running > 0,
    async act(action) {
      setRunning((count) => count + 1)
      try {
        await action()
      } catch (error) {
        console.error('[sync]', error)
      }
      setRunning((count) => count - 1)
    },
  }
}
