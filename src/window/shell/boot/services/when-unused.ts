import { findAppBridge } from '#core/runtime/index.ts'

declare global {
  interface Window {
    /** Available only in the program's own browser. */
    gc?(options: { type: 'major'; execution: 'async'; flavor: 'last-resort' }): Promise<void>
  }
}

const whenHidden = 10_000
const whenIdle = 2 * 60_000
/** Opening or indexing a vault leaves much behind. */
const afterMuchWork = 20_000
const beforeTidying = 60_000
const signsOfLife = ['keydown', 'pointerdown', 'pointermove', 'wheel', 'visibilitychange'] as const

/** Runs the work once nobody has used the window for a while. The returned function begins the wait anew. */
function whenUnused(getDelay: () => number, work: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const wait = () => {
    clearTimeout(timer)
    timer = setTimeout(work, getDelay())
  }
  for (const sign of signsOfLife) addEventListener(sign, wait, { capture: true, passive: true })
  wait()
  return wait
}

/** What deleted texts and large changes have left in the index's files is removed, while nobody can write to it. */
export function tidyIndex(): void {
  whenUnused(
    () => beforeTidying,
    () => {
      findAppBridge()
        ?.tidyIndex?.()
        .catch((error: unknown) => console.warn('[index] could not be tidied:', error))
    },
  )
}

/** Collecting all garbage stops page and main process for a moment, so it waits until nobody types or looks. */
export function giveMemoryBack(): void {
  let isMuch = true
  const collect = () => {
    isMuch = false
    void window.gc?.({ type: 'major', execution: 'async', flavor: 'last-resort' })
    findAppBridge()
      ?.giveMemoryBack?.()
      .catch((error: unknown) => console.warn('[memory] the main process kept its own:', error))
  }
  const wait = whenUnused(() => (document.hidden ? whenHidden : isMuch ? afterMuchWork : whenIdle), collect)
  findAppBridge()?.onIndexingComplete?.(({ many }) => {
    isMuch ||= many
    if (many) wait()
  })
}
