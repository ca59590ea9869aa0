const AT_ONCE = 4000

/** The page draws and answers keys before it goes on. */
const nextTurn = () => new Promise<void>((resolve) => setTimeout(resolve))

/** Walks through a list of a large vault without holding up the window. Short lists are done when the call returns. */
export async function inTurns<Entry>(list: readonly Entry[], take: (entry: Entry) => void, isWanted = () => true): Promise<void> {
  for (let at = 0; at < list.length; at++) {
    if (at > 0 && at % AT_ONCE === 0) {
      await nextTurn()
      if (!isWanted()) return
    }
    take(list[at]!)
  }
}
