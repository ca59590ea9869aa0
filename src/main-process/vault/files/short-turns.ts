const LONGEST_TURN = 8

// Taken when this module loads, so that tests which stop the clock don't stop all file access.
const { setImmediate: nextTurn, performance: clock } = globalThis
let began = clock.now()

/**
 * Status calls and small reads are many times quicker when synchronous, but thousands in a row would keep
 * the windows waiting. Awaited before each, this lets other work in after some milliseconds.
 */
export async function keepTurnShort(): Promise<void> {
  if (clock.now() - began < LONGEST_TURN) return
  await new Promise<void>((resolve) => {
    nextTurn(resolve)
  })
  began = clock.now()
}
