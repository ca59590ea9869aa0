import { type BridgeEvents, type BridgeRequests, SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'
import type { Connection } from './connection.ts'

type Ask = <Name extends keyof BridgeRequests>(name: Name, ...args: Parameters<BridgeRequests[Name]>) => unknown

const LONGEST_WAIT = 5000

/** Has everything saved that only the page knows. Rejects if something could not be saved. */
async function saveAll(path?: string): Promise<void> {
  const work: Promise<unknown>[] = []
  dispatchEvent(new CustomEvent<SaveRequest>(SAVE_EVENT, { detail: { path, wait: (one) => void work.push(one) } }))
  await Promise.all(work)
}

/** Returns false if something could not be saved. */
export const savePage = (): Promise<boolean> =>
  saveAll().then(
    () => true,
    () => false,
  )

/** For a reload that the user insists on, since something may hang. */
export const savePageInTime = (): Promise<unknown> =>
  Promise.race([savePage(), new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))])

/** The main process asks for this before it ends or writes a note, and decides how long it waits. */
export function followSaving(connection: Connection, ask: Ask) {
  connection.subscribe('bridge:save', (wanted) => {
    const { id, path } = wanted as BridgeEvents['bridge:save']
    void saveAll(path).then(
      () => ask('bridge:saved', id, true),
      (error: { reason?: string } | undefined) => ask('bridge:saved', id, false, error?.reason),
    )
  })
}
