import { FileDown, Presentation as PresentationIcon } from 'lucide-react'
import { registerCommands } from '#core/registry/commands.ts'
import { featureService } from '#core/registry/feature-services.ts'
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

const hasRenderer = () => featureService('slides') !== undefined

registerCommands([
  {
    id: 'present-note',
    title: 'Present Note',
    description: 'Open the current note as a slide deck',
    icon: PresentationIcon,
    category: 'file',
    shortcut: 'shortcuts.presentNote',
    isAvailable: hasRenderer,
    run: async (from) =>
      (await import('./present-note.ts')).presentCurrentNote(from === 'shortcut' ? 'shortcut' : 'palette'),
  },
  {
    id: 'export-presentation-pdf',
    title: 'Export Presentation as PDF',
    description: 'Render the current note as slides and save as PDF',
    icon: FileDown,
    category: 'file',
    isAvailable: hasRenderer,
    run: async () => (await import('./present-note.ts')).exportPresentation(),
  },
])
