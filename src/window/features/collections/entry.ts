import { Library } from 'lucide-react'
import { dashboardWidgetViews } from '#core/dashboard/widget-views.ts'
import { dashboardLenses } from '#core/registry/views.ts'

dashboardLenses.add({
  id: 'collections',
  title: 'Collections',
  icon: Library,
  badge: 'Beta',
  load: () => import('./views/collections-lens.tsx'),
})
dashboardWidgetViews.add({ id: 'collection', load: () => import('./views/collection-widget.tsx') })
