import { useMemo } from 'react'
import { useSetting } from '../settings/use-setting.ts'
import {
  DASHBOARD_WIDGET_LIMIT,
  shownDashboardWidgets,
  storedDashboardWidgets,
  type DashboardWidget,
  type WidgetCollection,
} from './widget-list.ts'

/** The widgets to show. `definitions` is null while the collections are being loaded. */
export function useDashboardWidgets(definitions: readonly WidgetCollection[] | null): {
  widgets: readonly DashboardWidget[]
  full: boolean
} {
  const [list] = useSetting('dashboard.widgets')
  const [hasPlanner] = useSetting('planner.showOnToday')
  return useMemo(() => {
    const widgets = shownDashboardWidgets(storedDashboardWidgets(list, hasPlanner, definitions), definitions)
    return { widgets, full: widgets.length >= DASHBOARD_WIDGET_LIMIT }
  }, [definitions, list, hasPlanner])
}
