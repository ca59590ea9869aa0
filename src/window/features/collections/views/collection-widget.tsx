import { collectionOf } from '#core/dashboard/index.ts'
import type { DashboardWidgetProps } from '#core/dashboard/widget-views.ts'
import { CollectionShelves } from './collection-shelves.tsx'

export default function CollectionWidget({ widget }: DashboardWidgetProps) {
  return <CollectionShelves where="today" only={collectionOf(widget)} />
}
