import { syncSessionStore } from './session-store.ts'

/** Starts, at the first session, what others should not have to load. It goes on after a sign-out, to end its work. */
export function onceSignedIn(start: () => Promise<() => void>): () => void {
  let started: Promise<() => void> | undefined
  const check = () => {
    if (!started && syncSessionStore.getState().session) started = start()
  }
  const unsubscribe = syncSessionStore.subscribe(check)
  check()
  return () => {
    unsubscribe()
    void started?.then((stop) => stop())
  }
}
