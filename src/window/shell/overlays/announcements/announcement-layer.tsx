import { lazy } from 'react'
import { openOverlays } from '#core/registry/overlays.ts'
import { useBackHandler } from '#core/ui/index.ts'
import { useAnnouncements } from './use-announcements.ts'

const AnnouncementModal = lazy(async () => ({ default: (await import('./announcement-modal.tsx')).AnnouncementModal }))

/** Waits while there is something newer to read about the program itself. */
export function AnnouncementLayer() {
  const isReadingNews = openOverlays((state) => state['whats-new'] !== undefined)
  const { currentAnnouncement, handleDismissAnnouncement } = useAnnouncements(!isReadingNews)
  useBackHandler(currentAnnouncement !== null, handleDismissAnnouncement)
  return (
    currentAnnouncement && (
      <AnnouncementModal announcement={currentAnnouncement} onDismiss={handleDismissAnnouncement} />
    )
  )
}
