import { openOverlay, overlays } from '#core/registry/overlays.ts'
import { onWindowEvent } from '#core/registry/window-events.ts'
import { registerWindowService } from '#core/registry/window-services.ts'
import type { SlideRenderer } from './slide-deck.ts'

interface Presentation {
  /** The text of the note. */
  content: string
  source: string
}

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    presentation: Presentation
  }
}
declare module '#core/registry/feature-services.ts' {
  interface FeatureServices {
    slides: SlideRenderer
  }
}
declare module '#core/registry/window-events.ts' {
  interface WindowEvents {
    'presentation-open': { content: string; source?: string }
  }
}

overlays.add({ id: 'presentation', load: () => import('./slide-show.tsx') })
registerWindowService(() =>
  onWindowEvent('presentation-open', (detail) => {
    if (detail?.content) openOverlay('presentation', { content: detail.content, source: detail.source || 'unknown' })
  }),
)
