import { useCollections } from '#core/collections/index.ts'
import { useDashboardWidgets, widgetSize, type DashboardWidget } from '#core/dashboard/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { dashboardWidgetViews } from '#core/dashboard/widget-views.ts'
import { AddToDashboardButton } from '../picker/add-to-dashboard-button.tsx'
import { CreateGrid } from './create-grid.tsx'
import styles from './today.module.css'

function WidgetView({ widget, isBesideCreate }: { widget: DashboardWidget; isBesideCreate?: boolean }) {
  const view = dashboardWidgetViews.find(widget.kind)
  if (!view) return null
  return (
    <div data-size={widgetSize(widget)} data-kind={widget.kind} data-beside-create={isBesideCreate}>
      <view.View widget={widget} />
    </div>
  )
}

export default function TodayLens() {
  const isPhone = isNativeMobile()
  const { defs, entries } = useCollections()
  const { widgets } = useDashboardWidgets(defs)
  const [first] = widgets
  const beside = !isPhone && first && widgetSize(first) === 'half' ? first : undefined
  const others = beside ? widgets.slice(1) : widgets
  return (
    <div className={`${styles.today} ${beside ? '' : styles.createRow}`}>
      {!isPhone && <CreateGrid />}
      {beside && <WidgetView key={beside.id} widget={beside} isBesideCreate />}
      {others.length > 0 && (
        <div className={`${styles.widgets} ${isPhone ? styles.phone : ''}`}>
          {others.map((widget) => (
            <WidgetView key={widget.id} widget={widget} />
          ))}
        </div>
      )}
      <AddToDashboardButton definitions={defs} entries={entries} widgets={widgets} />
    </div>
  )
}
