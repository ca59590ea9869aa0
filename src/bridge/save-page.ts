import {
  type BridgeEvents,
  type BridgeRequests,
  FINISH_EVENT,
  SAVE_EVENT,
  type SaveRequest,
} from '#shared/channels/protocol.ts'
import type { Connection } from './connection.ts'

type Ask = <Name extends keyof BridgeRequests>(name: Name, ...args: Parameters<BridgeRequests[Name]>) => unknown

const LONGEST_WAIT = 5000

interface Slow {
  /** In milliseconds. */
  after: number
  /** Called with the names of what is still unsaved then. */
  tell(changes: string[]): void
}

/** Waits for everything with which the page responds to the event. Rejects if something could not be saved. */
async function saveAll(event: string, path?: string, slow?: Slow): Promise<void> {
  const work: Promise<unknown>[] = []
  const unsaved: (() => string[])[] = []
  const wait: SaveRequest['wait'] = (one, changes) => {
    work.push(one)
    if (changes) unsaved.push(changes)
  }
  dispatchEvent(new CustomEvent<SaveRequest>(event, { detail: { path, wait } }))
  const timer = slow && setTimeout(() => slow.tell(unsaved.flatMap((changes) => changes())), slow.after)
  try {
    await Promise.all(work)
  } finally {
    clearTimeout(timer)
  }
}

/** Returns false if something could not be saved. */
export const savePage = (): Promise<boolean> =>
  saveAll(SAVE_EVENT).then(
    () => true,
    () => false,
  )

/** For a reload that the user insists on, since something may hang. */
export const savePageInTime = (): Promise<unknown> =>
  Promise.race([savePage(), new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))])

/** The main process asks for this before it ends, hides a window or writes a note, and decides how long it waits. */
export function followSaving(connection: Connection, ask: Ask) {
  function answer(event: string, { id, path }: BridgeEvents['bridge:save'], slowAfter: number) {
    const tell = (changes: string[]) => void ask('bridge:saving', id, changes)
    void saveAll(event, path, { after: slowAfter, tell }).then(
      () => ask('bridge:saved', id, true),
      (error: { reason?: string } | undefined) => ask('bridge:saved', id, false, error?.reason),
    )
  }
  connection.subscribe('bridge:save', (wanted) => answer(SAVE_EVENT, wanted as BridgeEvents['bridge:save'], 3000))
  connection.subscribe('bridge:finish', (wanted) => answer(FINISH_EVENT, wanted as BridgeEvents['bridge:finish'], 1000))
}
