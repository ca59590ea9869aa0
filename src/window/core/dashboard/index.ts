export { dashboardWidgets } from './dashboard-widgets.ts'
export { useDashboardWidgets } from './use-dashboard-widgets.ts'
export {
  collectionOf,
  DASHBOARD_WIDGET_LIMIT,
  isSameKind,
  WIDGET_SIZES,
  widgetSize,
  type DashboardWidget,
  type WidgetSize,
  type WidgetTemplate,
} from './widget-list.ts'
