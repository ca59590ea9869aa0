import { dashboardWidgets } from '#core/dashboard/index.ts'
import type { DashboardWidgetProps } from '#core/registry/views.ts'
import { Planner } from '#features/planner/index.ts'

export default function PlannerWidget({ widget }: DashboardWidgetProps) {
  return <Planner onRemoveFromDashboard={() => dashboardWidgets.remove(null, widget.id, 'planner_settings')} />
}
