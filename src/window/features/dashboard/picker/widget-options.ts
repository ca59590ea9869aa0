import { BookOpen, CalendarRange, Film, History, Podcast } from 'lucide-react'
import { collectionOf, isSameKind, type DashboardWidget, type WidgetTemplate } from '#core/dashboard/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import type { IconShape } from '#core/ui/index.ts'

/** A collection as the picker shows it. */
export interface Shelf {
  id: string
  name: string
  icon: string
}

/** Entries by the id of their collection. */
export type ShelfEntries = Readonly<Record<string, readonly unknown[]>>

interface WidgetPickerOption {
  key: string
  widget: WidgetTemplate
  name: string
  detail: string
  icon: IconShape
}

export function widgetPickerOptions(shelves: readonly Shelf[], entries: ShelfEntries): WidgetPickerOption[] {
  return [
    {
      key: 'planner',
      widget: { kind: 'planner' },
      name: 'Planner',
      detail: isNativeMobile()
        ? "Up next: what's left of today, and your day plan."
        : 'Your week of time blocks and calendar events.',
      icon: CalendarRange,
    },
    {
      key: 'recent',
      widget: { kind: 'recent' },
      name: 'Recently open',
      detail: 'The notes you had open last.',
      icon: History,
    },
    ...shelves.map(({ id, name, icon }): WidgetPickerOption => {
      const count = entries[id]?.length ?? 0
      return {
        key: `collection:${id}`,
        widget: { kind: 'collection', collection: id },
        name,
        detail: `A shelf to browse and add to. ${count} ${count === 1 ? 'entry' : 'entries'} so far.`,
        icon: icon === 'film' ? Film : icon === 'podcast' ? Podcast : BookOpen,
      }
    }),
  ]
}

function widgetDisplayName(widget: WidgetTemplate, shelves: readonly Shelf[]): string {
  if (widget.kind === 'planner') return 'Planner'
  if (widget.kind === 'recent') return 'Recently open'
  return shelves.find(({ id }) => id === collectionOf(widget))?.name ?? 'Collection'
}

/** Repeats get a number. */
export const numberedWidgetNames = (widgets: readonly DashboardWidget[], shelves: readonly Shelf[]): string[] =>
  widgets.map((widget, at) => {
    const before = widgets.slice(0, at).filter((other) => isSameKind(other, widget)).length
    return widgetDisplayName(widget, shelves) + (before ? ` ${before + 1}` : '')
  })
