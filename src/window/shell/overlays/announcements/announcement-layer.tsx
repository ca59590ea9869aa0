import { lazyComponent } from '#core/registry/lazy-component.ts'
import { openOverlays } from '#core/registry/overlays.ts'
import { settingsStore } from '#core/settings/index.ts'
import { useBackHandler } from '#core/ui/index.ts'
import { useAnnouncements } from './use-announcements.ts'

const announcementModal = lazyComponent(() => import('./announcement-modal.tsx'))

/** Shows announcements one after the other, but not while the release notes are open. */
export function AnnouncementLayer() {
  const isReadingNews = openOverlays((state) => state['whats-new'] !== undefined)
  // The stored settings tell which announcements the user has dismissed.
  const hasSettings = settingsStore((state) => state.isLoaded)
  const { currentAnnouncement, handleDismissAnnouncement } = useAnnouncements(hasSettings && !isReadingNews)
  useBackHandler(currentAnnouncement !== null, handleDismissAnnouncement)
  return (
    currentAnnouncement && (
      <announcementModal.View announcement={currentAnnouncement} onDismiss={handleDismissAnnouncement} />
    )
  )
}
