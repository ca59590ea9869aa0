import { isNativeMobile } from '#core/platform/index.ts'
import { overlays } from '#core/registry/overlays.ts'
import { PRODUCT_LINKS } from '#shared/product-links.ts'
import { mobileSettingsScreen, settingsModal } from '#settings/index.ts'
import { ProtectedItemLayer } from '../protected-items/protected-item-layer.tsx'
import { AnnouncementLayer } from './announcements/announcement-layer.tsx'
import { LinkHintsOverlay } from './link-hints/link-hints-overlay.tsx'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    settings: { category?: string }
    'whats-new': object
    feedback: object
    'command-palette': object
    'link-hints': object
    announcements: object
    'protected-items': object
  }
}

interface SettingsProps {
  category?: string
  onClose(): void
}

function Settings({ category, onClose }: SettingsProps) {
  const { View: Screen } = isNativeMobile() ? mobileSettingsScreen : settingsModal
  return <Screen initialCategory={category} onClose={onClose} />
}

overlays.add({ id: 'settings', View: Settings })
overlays.add({ id: 'whats-new', load: () => import('./whats-new/whats-new-modal.tsx') })
if (PRODUCT_LINKS.feedback) overlays.add({ id: 'feedback', load: () => import('./feedback/feedback-modal.tsx') })
overlays.add({ id: 'command-palette', load: () => import('../palette/command-palette.tsx') })
overlays.add({ id: 'link-hints', isAlwaysOpen: true, View: LinkHintsOverlay })
overlays.add({ id: 'announcements', isAlwaysOpen: true, View: AnnouncementLayer })
overlays.add({ id: 'protected-items', isAlwaysOpen: true, View: ProtectedItemLayer })
