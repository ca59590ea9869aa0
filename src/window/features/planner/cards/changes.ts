import { useEffect, useRef, useState } from 'react'
import { finishBeforeLeaving } from '#core/lib/finish-before-leaving.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { showPlannerError } from '../planner-view.ts'
import type { OnCardChanged, PlannerCardRetarget, PlannerCardTarget } from './card-target.ts'

type Change<Target> = (item: Target) => Promise<PlannerCardRetarget>

/**
 * Runs the changes of a card one after another, each on the item as the one before has left it in its note. They are
 * finished even if the card is closed.
 */
export function useChanges<Target extends PlannerCardTarget>(target: Target, onChanged: OnCardChanged) {
  const latest = useRef<Target | null>(target)
  const [inTurn] = useState(createSerialQueue)
  const busy = useRef(false)
  const [isBusy, setBusy] = useState(false)
  useEffect(() => {
    latest.current = target
  }, [target])

  /** For fields. Changes that come while another one is being written wait for it. Resolves to whether it was made. */
  function change(work: Change<Target>): Promise<boolean> {
    const made = inTurn(async () => {
      if (!latest.current) return false
      try {
        latest.current = (await onChanged(await work(latest.current))) as Target | null
        return true
      } catch (error) {
        latest.current = null
        showPlannerError(error)
        await onChanged(null)
        return false
      }
    })
    return finishBeforeLeaving(made)
  }

  /** For buttons. While a change is being written, further presses are ignored. */
  async function act(work: Change<Target>): Promise<boolean> {
    if (busy.current) return false
    busy.current = true
    setBusy(true)
    const isMade = await change(work)
    busy.current = false
    setBusy(false)
    return isMade
  }

  return { change, act, isBusy }
}
