import { uiController } from '#core/controllers/index.ts'

/** The button's distance from the right and the bottom edge of the window, in pixels. */
export interface FabPosition {
  right: number
  bottom: number
}

export const MOBILE_FAB_SIZE = 40
const MARGIN = 8
const DEFAULT_POSITION: FabPosition = { right: 20, bottom: 96 }

export const loadMobileFabPosition = (): FabPosition => uiController.loadMobileFabPosition(DEFAULT_POSITION)

/** Keeps the whole button within reach, however small the window is. */
export function clampMobileFabPosition({ right, bottom }: FabPosition, view = globalThis.window): FabPosition {
  if (!view) return { right, bottom }
  const within = (distance: number, size: number) =>
    Math.min(Math.max(distance, MARGIN), Math.max(MARGIN, size - MOBILE_FAB_SIZE - MARGIN))
  return { right: within(right, view.innerWidth), bottom: within(bottom, view.innerHeight) }
}

/** Areas that do something of their own with a finger. */
const GESTURE_AREAS = [
  '[data-fab-drag]',
  '[data-excalidraw-active-area]',
  '[data-brainstorm-active-area]',
  '[data-sync-pull-to-refresh]',
  '.cm-editor',
].join()

export function isGestureExcludedTarget({ target }: Pick<Event, 'target'>): boolean {
  const element = target as Partial<Element> | null
  return typeof element?.closest === 'function' && element.closest(GESTURE_AREAS) !== null
}
