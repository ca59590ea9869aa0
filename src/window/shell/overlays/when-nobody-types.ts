/** In milliseconds. */
const PAUSE = 3000

let lastWritten = 0
// Whoever opens Yorv to write begins once a note has the focus.
for (const event of ['keydown', 'focusin']) addEventListener(event, () => (lastWritten = performance.now()), true)

/** Waits for a pause. A dialog that opens by itself would take the words of whoever is typing. */
export async function whenNobodyTypes(): Promise<void> {
  const start = performance.now()
  for (let left; (left = Math.max(start, lastWritten) + PAUSE - performance.now()) > 0;)
    await new Promise((resolve) => setTimeout(resolve, left))
}
