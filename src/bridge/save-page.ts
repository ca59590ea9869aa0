import { type BridgeEvents, type BridgeRequests, SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'
import type { Connection } from './connection.ts'

type Ask = <Name extends keyof BridgeRequests>(name: Name, ...args: Parameters<BridgeRequests[Name]>) => unknown

const LONGEST_WAIT = 5000

/** Has everything written down that only the page knows; false when something could not be saved. */
export async function savePage(path?: string): Promise<boolean> {
  const work: Promise<unknown>[] = []
  dispatchEvent(new CustomEvent<SaveRequest>(SAVE_EVENT, { detail: { path, wait: (one) => void work.push(one) } }))
  const saved = Promise.all(work).then(
    () => true,
    () => false,
  )
  return Promise.race([saved, new Promise<boolean>((resolve) => setTimeout(resolve, LONGEST_WAIT, false))])
}

/** The main process waits for the page before it ends, or writes a note. */
export function followSaving(connection: Connection, ask: Ask) {
  connection.subscribe('bridge:save', (wanted) => {
    const { id, path } = wanted as BridgeEvents['bridge:save']
    void savePage(path).then((saved) => ask('bridge:saved', id, saved))
  })
}
