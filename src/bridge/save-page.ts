import { type BridgeEvents, type BridgeRequests, SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'
import type { Connection } from './connection.ts'

type Ask = <Name extends keyof BridgeRequests>(name: Name, ...args: Parameters<BridgeRequests[Name]>) => unknown

const LONGEST_WAIT = 5000
const SLOW_AFTER = 3000

/**
 * Has everything saved that only the page knows. Rejects if something could not be saved. `tellSlow` gets the names of
 * what is unsaved after some seconds.
 */
async function saveAll(path?: string, tellSlow?: (changes: string[]) => void): Promise<void> {
  const work: Promise<unknown>[] = []
  const unsaved: (() => string[])[] = []
  const wait: SaveRequest['wait'] = (one, changes) => {
    work.push(one)
    if (changes) unsaved.push(changes)
  }
  dispatchEvent(new CustomEvent<SaveRequest>(SAVE_EVENT, { detail: { path, wait } }))
  const timer = tellSlow && setTimeout(() => tellSlow(unsaved.flatMap((changes) => changes())), SLOW_AFTER)
  try {
    await Promise.all(work)
  } finally {
    clearTimeout(timer)
  }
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
    const tellSlow = path === undefined ? (changes: string[]) => void ask('bridge:saving', changes) : undefined
    void saveAll(path, tellSlow).then(
      () => ask('bridge:saved', id, true),
      (error: { reason?: string } | undefined) => ask('bridge:saved', id, false, error?.reason),
    )
  })
}
