import { returnFreedMemory } from '#desktop/system/native.ts'
import type { Connection } from './types.ts'

/**
 * Unlike the function "gc", this also moves the remaining objects together, so that whole pages of memory become free.
 */
async function collectGarbage(): Promise<void> {
  // Loaded here, since this takes longer than a start should wait.
  const { Session } = await import('node:inspector')
  const session = new Session()
  session.connect()
  // Disconnecting within the callback would block the process for good.
  await new Promise((resolve) => session.post('HeapProfiler.collectGarbage', () => setImmediate(resolve)))
  session.disconnect()
}

/**
 * Returns unused memory to the system, which Node.js and SQLite would keep for later work. This blocks the process for
 * up to a tenth of a second.
 */
export async function giveMemoryBack(connection: Connection): Promise<void> {
  if (connection.open) connection.pragma('shrink_memory')
  await collectGarbage()
  returnFreedMemory()
}
