import { findAppBridge } from '#core/runtime/index.ts'

declare global {
  interface Window {
    /** Only the program's own browser has it. */
    gc?(options: { type: 'major'; execution: 'async'; flavor: 'last-resort' }): Promise<void>
  }
}

const whenHidden = 10_000
const whenIdle = 2 * 60_000
/** Opening or indexing a vault leaves much behind. */
const afterMuchWork = 20_000
const signsOfLife = ['keydown', 'pointerdown', 'pointermove', 'wheel', 'visibilitychange'] as const

/** Collecting all garbage stops page and main process for a moment, so it waits until nobody types or looks. */
export function giveMemoryBack(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isMuch = true
  const collect = () => {
    isMuch = false
    void window.gc?.({ type: 'major', execution: 'async', flavor: 'last-resort' })
    findAppBridge()
      ?.giveMemoryBack?.()
      .catch((error: unknown) => console.warn('[memory] the main process kept its own:', error))
  }
  const wait = () => {
    clearTimeout(timer)
    timer = setTimeout(collect, document.hidden ? whenHidden : isMuch ? afterMuchWork : whenIdle)
  }
  for (const sign of signsOfLife) addEventListener(sign, wait, { capture: true, passive: true })
  findAppBridge()?.onIndexingComplete?.(({ many }) => {
    isMuch ||= many
    if (many) wait()
  })
  wait()
}
