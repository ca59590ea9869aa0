import { localTextStorage } from '#core/platform/index.ts'

/** One of a few views, kept in the window's local storage; anything else that stands there counts as the first. */
const storedView = <View extends string>(key: string, views: readonly [View, ...View[]]) => ({
  load: (): View => views.find((view) => view === localTextStorage.get(key)) ?? views[0],
  save: (view: View): void => void localTextStorage.set(key, view),
})

export type RightBarSlotView = 'tasks' | 'note'

/** What the middle tab shows. */
export const rightBarSlotViewStore = storedView<RightBarSlotView>('yorv.rightBar.slotView', ['tasks', 'note'])

export const RIGHT_BAR_SLOT_OPTIONS = [
  { value: 'tasks', label: 'Tasks' },
  { value: 'note', label: 'Note' },
] as const satisfies readonly { value: RightBarSlotView; label: string }[]
