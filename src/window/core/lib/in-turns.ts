/** Lists up to this length are handled at once, however long it takes. */
export const SHORT_LIST = 2000
const TURN_MS = 8
/** The clock costs more than most entries. */
const BETWEEN_LOOKS = 100

/** The page draws and answers keys before it goes on. A timer would idle for half the time. */
const nextTurn = () =>
  new Promise<void>((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })

/** Walks through a list of a large vault without holding up the window. Short lists are done when the call returns. */
export async function inTurns<Entry>(
  list: readonly Entry[],
  take: (entry: Entry, at: number) => void,
  isWanted = () => true,
): Promise<void> {
  let end = list.length > SHORT_LIST ? performance.now() + TURN_MS : Infinity
  for (let at = 0; at < list.length; at++) {
    if (at % BETWEEN_LOOKS === 0 && performance.now() > end) {
      await nextTurn()
      if (!isWanted()) return
      end = performance.now() + TURN_MS
    }
    take(list[at]!, at)
  }
}
