import { openLayers } from '#core/ui/parts/open-layers.ts'

/** In milliseconds. */
const PAUSE = 3000

let lastWritten = 0
// Whoever opens Yorv to write begins once a note has the focus.
for (const event of ['keydown', 'focusin']) addEventListener(event, () => (lastWritten = performance.now()), true)

/**
 * Waits for a pause. A dialog that opens by itself would take the words of whoever is typing, or cover what is open, such
 * as slides that others look at.
 */
export async function whenNobodyTypes(): Promise<void> {
  let quietSince = performance.now()
  for (;;) {
    quietSince = openLayers.length > 0 ? performance.now() : Math.max(quietSince, lastWritten)
    const left = quietSince + PAUSE - performance.now()
    if (left <= 0) return
    await new Promise((resolve) => setTimeout(resolve, left))
  }
}
