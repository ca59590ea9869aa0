import { createStore } from 'zustand'
import type { Spot } from '#core/ui/parts/place.ts'
import type { PlannerCardTarget } from '../cards/card-target.ts'
import type { PlannerGhost } from '../grid/planner-drag.ts'

/** The range of an open create card. */
interface PlannerPlaceholder {
  date: string
  start: number
  end: number
}

/** What is open and under way in one planner. Apart from its data, so that a drag renders only what it touches. */
export interface PlannerScreenState {
  ghost: PlannerGhost | null
  placeholder: PlannerPlaceholder | null
  card: PlannerCardTarget | null
  /** Grows with each card that is opened. A card that follows its item remains the same. */
  cardNumber: number
  /** The date of the day panel. */
  dayPanel: string | null
  settings: { focus: 'types' | null } | null
  /** The id of the task whose detail is open. */
  taskId: string | null
  /** Where the tasks of earlier days are shown. */
  carriedAt: Spot | null
  /** Whether the all-day row shows all of its tasks. */
  isExpanded: boolean
  /** The all-day cell under a dragged task. */
  dropDate: string | null
}

export const createPlannerScreen = () =>
  createStore<PlannerScreenState>(() => ({
    ghost: null,
    placeholder: null,
    card: null,
    cardNumber: 0,
    dayPanel: null,
    settings: null,
    taskId: null,
    carriedAt: null,
    isExpanded: false,
    dropDate: null,
  }))
