import { useEffect, useEffectEvent } from 'react'
import { isAtOrBelow } from '#shared/paths/index.ts'
import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'
import { finishBeforeLeaving, unfinishedFields } from '../../lib/finish-before-leaving.ts'

/**
 * While `isNeeded` is true, calls `save` before the page closes or the vault changes, which waits for the returned promise.
 * With `file`, the same happens before this file is locked.
 */
export function useBeforeLeaving(isNeeded: boolean, save: () => unknown, file?: string): void {
  const finish = useEffectEvent(() => finishBeforeLeaving(Promise.resolve(save())))
  const isIn = useEffectEvent((root: string) => file !== undefined && isAtOrBelow(file, root))
  useEffect(() => {
    if (!isNeeded) return
    const finishField = async (root?: string) => {
      if (root === undefined || isIn(root)) await finish()
    }
    const listen = (event: Event) => {
      const { path, wait } = (event as CustomEvent<SaveRequest>).detail
      if (path === undefined) wait(finish())
    }
    unfinishedFields.add(finishField)
    // Captures the event, so that this runs before open files are saved, which may contain the typed text.
    addEventListener(SAVE_EVENT, listen, true)
    return () => {
      unfinishedFields.delete(finishField)
      removeEventListener(SAVE_EVENT, listen, true)
    }
  }, [isNeeded])
}
