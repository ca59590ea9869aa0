import { findAppBridge } from '#core/runtime/index.ts'

declare global {
  interface Window {
    /** Available only in the program's own browser. */
    gc?(options: { type: 'major'; execution: 'async'; flavor: 'last-resort' }): Promise<void>
  }
}

const unusedMs = 60_000
const signsOfLife = ['keydown', 'pointerdown', 'pointermove', 'wheel', 'visibilitychange'] as const

/**
 * Once nobody has used the window for a minute, memory goes back to the system, and what deleted texts and large changes
 * have left in the index's files is removed. Both stop page and main process for a moment.
 */
export function tidyWhenUnused(): void {
  const tidy = () => {
    void window.gc?.({ type: 'major', execution: 'async', flavor: 'last-resort' })
    findAppBridge()
      ?.tidyIndex?.()
      .catch((error: unknown) => console.warn('[index] could not be tidied:', error))
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const wait = () => {
    clearTimeout(timer)
    timer = setTimeout(tidy, unusedMs)
  }
  for (const sign of signsOfLife) addEventListener(sign, wait, { capture: true, passive: true })
  wait()
}
