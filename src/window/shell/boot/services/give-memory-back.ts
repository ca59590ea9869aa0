declare global {
  interface Window {
    /** Only the program's own browser has it. */
    gc?(options: { type: 'major'; execution: 'async'; flavor: 'last-resort' }): Promise<void>
  }
}

const whenHidden = 10_000
const whenIdle = 2 * 60_000
const signsOfLife = ['keydown', 'pointerdown', 'pointermove', 'wheel', 'visibilitychange'] as const

/** Collecting all garbage stops the page for a moment, so it waits until nobody types or looks. */
export function giveMemoryBack(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const collect = () => void window.gc?.({ type: 'major', execution: 'async', flavor: 'last-resort' })
  const wait = () => {
    clearTimeout(timer)
    timer = setTimeout(collect, document.hidden ? whenHidden : whenIdle)
  }
  for (const sign of signsOfLife) addEventListener(sign, wait, { capture: true, passive: true })
  wait()
}
