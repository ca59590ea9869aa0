import { rightBarPanels } from '#core/registry/views.ts'

rightBarPanels.add({ id: 'today', load: () => import('./grid/right-bar-day.tsx') })
