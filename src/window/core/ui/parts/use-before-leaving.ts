import { useEffect, useEffectEvent } from 'react'
import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'

/** While it is needed, saves what is being typed before the page goes, which waits for the returned promise. */
export function useBeforeLeaving(isNeeded: boolean, save: () => unknown): void {
  const answer = useEffectEvent((event: Event) => {
    const { path, wait } = (event as CustomEvent<SaveRequest>).detail
    if (path === undefined) wait(Promise.resolve(save()))
  })
  useEffect(() => {
    if (!isNeeded) return
    const listen = (event: Event) => answer(event)
    // Captured: it comes before the open files are saved, which may take in what was typed.
    addEventListener(SAVE_EVENT, listen, true)
    return () => removeEventListener(SAVE_EVENT, listen, true)
  }, [isNeeded])
}
