import { useCollections } from '#core/collections/index.ts'
import { dashboardWidgets } from '#core/dashboard/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import type { DashboardWidgetProps } from '#core/dashboard/widget-views.ts'
import { Planner } from '#features/planner/index.ts'
import { UpNext } from './up-next.tsx'

export default function PlannerWidget({ widget }: DashboardWidgetProps) {
  const { defs } = useCollections()
  if (isNativeMobile()) return <UpNext />
  // Before the collections are known, the list that is stored would lack their shelves.
  const remove = defs ? () => dashboardWidgets.remove(defs, widget.id, 'planner_settings') : undefined
  return <Planner onRemoveFromDashboard={remove} />
}
