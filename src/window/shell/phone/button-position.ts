import { uiController } from '#core/workspace/index.ts'

/** The button's distance from the right and the bottom edge of the window, in pixels. */
export interface FabPosition {
  right: number
  bottom: number
}

const BUTTON_SIZE = 40
const MARGIN = 8
const DEFAULT_POSITION: FabPosition = { right: 20, bottom: 96 }

export const loadButtonPosition = (): FabPosition => uiController.loadMobileFabPosition(DEFAULT_POSITION)

/** Keeps the whole button inside the window. */
export function clampButtonPosition({ right, bottom }: FabPosition, view = globalThis.window): FabPosition {
  if (!view) return { right, bottom }
  const within = (distance: number, size: number) =>
    Math.min(Math.max(distance, MARGIN), Math.max(MARGIN, size - BUTTON_SIZE - MARGIN))
  return { right: within(right, view.innerWidth), bottom: within(bottom, view.innerHeight) }
}
