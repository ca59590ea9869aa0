import { overlays } from '#core/registry/overlays.ts'
import { sidebarPanels } from '#core/registry/views.ts'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    search: object
  }
}

sidebarPanels.add({ id: 'search', load: () => import('./search-panel.tsx') })
overlays.add({ id: 'search', load: () => import('./search-modal.tsx') })
