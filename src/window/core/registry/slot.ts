import type { ComponentType } from 'react'
import { lazyComponent, type LoadComponent } from './lazy-component.ts'

interface SlotEntry {
  id: string
}

/** For entries that are rendered. Features give `load`; a `View` is for what the first frame needs. */
export type Rendered<Props extends object = object> =
  | { load: LoadComponent<Props> }
  | { View: ComponentType<Props>; load?: undefined }

/** An entry with `load` also has the `View` to render, whose code is loaded when it is first rendered. */
export type Placed<Entry> = Entry extends { load(): Promise<{ default: infer View }> } ? Entry & { View: View } : Entry

/** A place in the window that features fill without the place knowing them. */
export interface Slot<Entry extends SlotEntry> {
  /** Called by a feature's `entry.ts`. */
  add(entry: Entry): void
  /** In the order of the slot; the same array for as long as the window lives. */
  readonly entries: readonly Placed<Entry>[]
  find(id: string): Placed<Entry> | undefined
}

/** Entries stand in the given order of ids, whichever was added first; those it doesn't name follow. */
export function createSlot<Entry extends SlotEntry>(order: readonly string[] = []): Slot<Entry> {
  const entries: (Placed<Entry> & SlotEntry)[] = []
  const placeOf = ({ id }: SlotEntry) => (order.includes(id) ? order.indexOf(id) : order.length)
  return {
    add(entry) {
      const { load } = entry as { load?: LoadComponent }
      const placed = (load ? { ...entry, ...lazyComponent(load) } : entry) as Placed<Entry> & SlotEntry
      const next = entries.findIndex((other) => placeOf(other) > placeOf(entry))
      entries.splice(next < 0 ? entries.length : next, 0, placed)
    },
    entries,
    find: (id) => entries.find((entry) => entry.id === id),
  }
}
