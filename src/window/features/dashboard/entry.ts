import { Sun } from 'lucide-react'
import { dashboardWidgetViews } from '#core/dashboard/widget-views.ts'
import { dashboardLenses, mainViews } from '#core/registry/views.ts'

mainViews.add({ id: 'dashboard', title: 'Dashboard', load: () => import('./root/dashboard-root.tsx') })
dashboardLenses.add({ id: 'today', title: 'Today', icon: Sun, load: () => import('./today/today-lens.tsx') })
dashboardWidgetViews.add({ id: 'recent', load: () => import('./widgets/recent-activity.tsx') })
dashboardWidgetViews.add({ id: 'planner', load: () => import('./widgets/planner-widget.tsx') })
