import { freeName } from '#shared/paths/index.ts'

export type WidgetSize = 'half' | 'full'

/** The allowed sizes of each kind, the default one first. */
export const WIDGET_SIZES = {
  recent: ['half', 'full'],
  planner: ['full'],
  collection: ['full', 'half'],
} as const satisfies Record<string, readonly WidgetSize[]>

type WidgetKind = keyof typeof WIDGET_SIZES
const WIDGET_KINDS = Object.keys(WIDGET_SIZES) as WidgetKind[]

/** A kind of widget that can be added. */
export type WidgetTemplate = { kind: 'recent' | 'planner' } | { kind: 'collection'; collection: string }
export type DashboardWidget = WidgetTemplate & { id: string; size?: WidgetSize }

/** What widgets need to know of a collection. */
export interface WidgetCollection {
  id: string
  template?: string
  onDashboard?: boolean
}

export const DASHBOARD_WIDGET_LIMIT = 12

const isName = (value: unknown): value is string => typeof value === 'string' && value !== ''
const isAllowed = (kind: WidgetKind, size: unknown): size is WidgetSize =>
  (WIDGET_SIZES[kind] as readonly unknown[]).includes(size)

export const collectionOf = (widget: WidgetTemplate): string | undefined =>
  widget.kind === 'collection' ? widget.collection : undefined

export const isSameKind = (one: WidgetTemplate, other: WidgetTemplate): boolean =>
  one.kind === other.kind && collectionOf(one) === collectionOf(other)

export const widgetSize = ({ kind, size }: DashboardWidget): WidgetSize =>
  isAllowed(kind, size) ? size : WIDGET_SIZES[kind][0]

function readWidget(value: unknown): DashboardWidget | null {
  const { id, kind, collection, size } = Object(value) as Record<string, unknown>
  if (!isName(id) || !WIDGET_KINDS.includes(kind as WidgetKind)) return null
  const sized = isAllowed(kind as WidgetKind, size) ? { size } : {}
  if (kind !== 'collection') return { id, kind: kind as 'recent' | 'planner', ...sized }
  return isName(collection) ? { id, kind, collection, ...sized } : null
}

/** Null for anything but a list, which may be empty. */
export function parseDashboardWidgets(text: unknown): DashboardWidget[] | null {
  if (typeof text !== 'string' || !text.trim()) return null
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return null
  }
  if (!Array.isArray(value)) return null
  const byId = new Map<string, DashboardWidget>()
  for (const widget of value.map(readWidget)) if (widget && !byId.has(widget.id)) byId.set(widget.id, widget)
  return [...byId.values()]
}

const firstIdOf = (widget: WidgetTemplate): string =>
  widget.kind === 'collection' ? `collection:${widget.collection}` : widget.kind

export function nextWidgetId(widget: WidgetTemplate, stored: readonly DashboardWidget[]): string {
  const ids = new Set(stored.map(({ id }) => id))
  const first = firstIdOf(widget)
  return freeName(
    first,
    (count) => `${first}#${count + 1}`,
    (id) => ids.has(id),
  )
}

/** For users who have never changed their widgets. */
const defaultDashboardWidgets = (hasPlanner: boolean, collections: readonly string[]): DashboardWidget[] =>
  [
    { kind: 'recent' } as const,
    ...(hasPlanner ? [{ kind: 'planner' } as const] : []),
    ...collections.map((collection) => ({ kind: 'collection', collection }) as const),
  ].map((widget) => ({ id: firstIdOf(widget), ...widget }))

/** The user's list, also with widgets that can't be shown now. */
export function storedDashboardWidgets(
  setting: string,
  hasPlanner: boolean,
  definitions: readonly WidgetCollection[] | null,
): DashboardWidget[] {
  const collections = (definitions ?? []).filter(({ onDashboard }) => onDashboard).map(({ id }) => id)
  return parseDashboardWidgets(setting) ?? defaultDashboardWidgets(hasPlanner, collections)
}

/** Without those of collections that are gone, or not loaded yet. */
export const shownDashboardWidgets = (
  stored: readonly DashboardWidget[],
  definitions: readonly WidgetCollection[] | null,
): DashboardWidget[] =>
  stored.filter((widget) => widget.kind !== 'collection' || definitions?.some(({ id }) => id === widget.collection))
