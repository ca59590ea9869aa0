import { returnFreedMemory } from '#desktop/system/native.ts'
import type { Connection } from './types.ts'

/** Unlike the function "gc", this also moves what is left together, so that whole pages become free. */
async function collectGarbage(): Promise<void> {
  // Loading it takes longer than a start should wait.
  const { Session } = await import('node:inspector')
  const session = new Session()
  session.connect()
  // To disconnect within the callback would block the process for good.
  await new Promise((resolve) => session.post('HeapProfiler.collectGarbage', () => setImmediate(resolve)))
  session.disconnect()
}

/** All that was read and freed is kept for more work of the same kind. Collecting takes up to a tenth of a second. */
export async function giveMemoryBack(connection: Connection): Promise<void> {
  if (connection.open) connection.pragma('shrink_memory')
  await collectGarbage()
  returnFreedMemory()
}
