import { useCallback, useEffect, useState } from 'react'
import { create } from 'zustand'
import { createNewestOnly } from '#core/lib/index.ts'
import {
  onPlannerNoteWritten,
  pendingBlocks,
  plannerController,
  writtenNote,
  type PlannerPlan,
} from '#core/planner/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { useVaultReturns } from '#core/vault/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { showPlannerError } from '../planner-view.ts'
import { plannerChangeSignature } from './planner-change-signature.ts'
import { useLatest } from './use-latest.ts'

const NO_PLAN: PlannerPlan = { days: [], series: [], seriesPath: null }

/** The user goes on with what the planner shows, whether it is written or not. */
const withChanges = (plan: PlannerPlan) => pendingBlocks.applyTo(appStore.getState().vaultPath, plan)

function createPlanLoader() {
  const usePlan = create<{ plan: PlannerPlan | null }>(() => ({ plan: null }))
  const startLoad = createNewestOnly()
  /** What was written while notes are being read. */
  const loads = new Set<((plan: PlannerPlan) => PlannerPlan)[]>()
  return {
    usePlan,
    latest: (): PlannerPlan => withChanges(usePlan.getState().plan ?? NO_PLAN),
    follow: () =>
      onPlannerNoteWritten((path, text) => {
        const change = writtenNote(path, text)
        for (const written of loads) written.push(change)
        usePlan.setState(({ plan }) => ({ plan: plan && change(plan) }))
      }),
    /** Also returns what it read, since a component sees it only after the next render. */
    async load(dates: readonly string[]): Promise<PlannerPlan> {
      const isNewest = startLoad()
      const known = usePlan.getState().plan ?? NO_PLAN
      const written: ((plan: PlannerPlan) => PlannerPlan)[] = []
      loads.add(written)
      try {
        const [days, { path, series }] = await Promise.all([
          plannerController.loadDays(dates, known.days),
          plannerController.loadSeries({ path: known.seriesPath, series: known.series }),
        ])
        const plan = written.reduce<PlannerPlan>((now, change) => change(now), { days, series, seriesPath: path })
        if (isNewest()) usePlan.setState({ plan })
        return withChanges(plan)
      } catch (error) {
        showPlannerError(error)
        return NO_PLAN
      } finally {
        loads.delete(written)
      }
    },
  }
}

/** Follows the notes of these dates. */
export function usePlannerPlan(dates: readonly string[]) {
  const [{ usePlan, latest, load, follow }] = useState(createPlanLoader)
  useEffect(follow, [follow])
  const plan = usePlan((state) => state.plan)
  const vault = appStore((state) => state.vaultPath)
  const shown = pendingBlocks.useApplied(vault, plan ?? NO_PLAN)
  const wanted = useLatest(dates)
  const reload = useCallback(() => load(wanted.current), [load, wanted])

  // Another folder or format means other notes.
  settingsStore((state) => state.getSetting('dailyNotes.folder'))
  settingsStore((state) => state.getSetting('dailyNotes.dateFormat'))
  const signature = appStore(() => plannerChangeSignature(dates))
  const returns = useVaultReturns()
  const loaded = dates.join()
  // While changes are being written, the planner knows better than the notes. Reading them would only hold up a slow disk.
  const isWriting = pendingBlocks.useHas(vault)
  const isDue = !isWriting || plan?.days.map(({ date }) => date).join() !== loaded
  useEffect(() => {
    if (isDue) void reload()
  }, [reload, loaded, signature, returns, isDue])

  return { plan: shown, isLoaded: plan !== null, latestPlan: latest, reload }
}
