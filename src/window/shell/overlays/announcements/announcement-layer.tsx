import { lazyComponent } from '#core/registry/lazy-component.ts'
import { openOverlays } from '#core/registry/overlays.ts'
import { useBackHandler } from '#core/ui/index.ts'
import { useAnnouncements } from './use-announcements.ts'

const announcementModal = lazyComponent(() => import('./announcement-modal.tsx'))

/** Shows announcements one after the other, but not while the release notes are open. */
export function AnnouncementLayer() {
  const isReadingNews = openOverlays((state) => state['whats-new'] !== undefined)
  const { currentAnnouncement, handleDismissAnnouncement } = useAnnouncements(!isReadingNews)
  useBackHandler(currentAnnouncement !== null, handleDismissAnnouncement)
  return (
    currentAnnouncement && (
      <announcementModal.View announcement={currentAnnouncement} onDismiss={handleDismissAnnouncement} />
    )
  )
}
