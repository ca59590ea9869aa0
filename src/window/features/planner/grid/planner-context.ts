import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import type { PlannerScreenState } from '../state/planner-screen.ts'
import type { PlannerState } from '../state/use-planner.ts'
import type { GridDrag } from './grid-drag.ts'
import type { PlannerActions } from './planner-actions.ts'

interface PlannerParts {
  planner: PlannerState
  /** This and `drag` stay the same as long as the planner is on screen. */
  actions: PlannerActions
  drag: GridDrag
}

/** What the items of the grid need. It seldom changes, so that they are rendered only for changes of their own. */
type GridParts = Omit<PlannerParts, 'planner'> & Pick<PlannerState, 'settings' | 'linkOf'>

export const GridContext = createContext<GridParts | null>(null)
export const useGridParts = (): GridParts => useContext(GridContext)!

export const PlannerContext = createContext<PlannerParts | null>(null)

export const usePlannerParts = (): PlannerParts => useContext(PlannerContext)!

/** Renders again only when the chosen part changes. */
export function usePlannerScreen<Part>(choose: (state: PlannerScreenState) => Part): Part {
  return useStore(useGridParts().actions.screen, choose)
}
