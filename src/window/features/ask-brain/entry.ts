import { rightBarPanels } from '#core/registry/views.ts'

rightBarPanels.add({ id: 'ask', load: () => import('./ask-panel.tsx') })
