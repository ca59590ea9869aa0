import type { LoadComponent } from '../registry/lazy-component.ts'
import { createSlot } from '../registry/slot.ts'
import type { DashboardWidget } from './widget-list.ts'

export interface DashboardWidgetProps {
  widget: DashboardWidget
}

/** What draws each kind of widget on the dashboard's first page. */
export const dashboardWidgetViews = createSlot<{
  id: DashboardWidget['kind']
  load: LoadComponent<DashboardWidgetProps>
}>()
