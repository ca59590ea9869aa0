import { useEffect, useEffectEvent } from 'react'
import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'
import { finishBeforeLeaving } from '../../lib/finish-before-leaving.ts'

/** While `isNeeded` is true, calls `save` before the page closes. The page waits for the returned promise. */
export function useBeforeLeaving(isNeeded: boolean, save: () => unknown): void {
  const answer = useEffectEvent((event: Event) => {
    const { path, wait } = (event as CustomEvent<SaveRequest>).detail
    if (path === undefined) wait(finishBeforeLeaving(Promise.resolve(save())))
  })
  useEffect(() => {
    if (!isNeeded) return
    const listen = (event: Event) => answer(event)
    // Captures the event, so that this runs before open files are saved, which may contain the typed text.
    addEventListener(SAVE_EVENT, listen, true)
    return () => removeEventListener(SAVE_EVENT, listen, true)
  }, [isNeeded])
}
