import { localTextStorage } from '#core/platform/index.ts'

/** Stores which view is chosen in the window's local storage. An unknown value counts as the first view. */
const storedView = <View extends string>(key: string, views: readonly [View, ...View[]]) => ({
  load: (): View => views.find((view) => view === localTextStorage.get(key)) ?? views[0],
  save: (view: View): void => void localTextStorage.set(key, view),
})

export type RightBarSlotView = 'tasks' | 'note'

/** The view in the middle tab. */
export const rightBarSlotViewStore = storedView<RightBarSlotView>('yorv.rightBar.slotView', ['tasks', 'note'])

export const RIGHT_BAR_SLOT_OPTIONS = [
  { value: 'tasks', label: 'Tasks' },
  { value: 'note', label: 'Note' },
] as const satisfies readonly { value: RightBarSlotView; label: string }[]
