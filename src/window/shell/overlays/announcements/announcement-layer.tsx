import { lazyComponent } from '#core/registry/lazy-component.ts'
import { settingsStore } from '#core/settings/index.ts'
import { useBackHandler } from '#core/ui/index.ts'
import { isWhatsNewDue } from '../whats-new/whats-new.ts'
import { useAnnouncements } from './use-announcements.ts'

const announcementModal = lazyComponent(() => import('./announcement-modal.tsx'))

/** Shows announcements one after the other, once the release notes have been closed. */
export function AnnouncementLayer() {
  // The stored settings tell which announcements the user has dismissed, and which release notes.
  const mayShow = settingsStore(
    ({ isLoaded, settings }) => isLoaded && !isWhatsNewDue(settings['advanced.lastSeenWhatsNew']),
  )
  const { currentAnnouncement, handleDismissAnnouncement } = useAnnouncements(mayShow)
  useBackHandler(currentAnnouncement !== null, handleDismissAnnouncement)
  return (
    currentAnnouncement && (
      <announcementModal.View announcement={currentAnnouncement} onDismiss={handleDismissAnnouncement} />
    )
  )
}
