import { useEffect, useState } from 'react'
import { settingsService } from '#core/settings/index.ts'
import { whenNobodyTypes } from '../when-nobody-types.ts'
import { parseDismissed, visibleAnnouncements, type Announcement } from './announcements.ts'

const DISMISSED = 'advanced.dismissedAnnouncements'

/** Returns the next announcement that the user has not dismissed. While `mayShow` is false, none is fetched. */
export function useAnnouncements(mayShow: boolean) {
  const [queue, setQueue] = useState<Announcement[]>([])
  const current = queue.at(0) ?? null

  useEffect(() => {
    if (!mayShow || current) return
    let isWanted = true
    const check = async () => {
      const visible = await visibleAnnouncements(settingsService.get(DISMISSED))
      if (visible.length) await whenNobodyTypes()
      if (isWanted && visible.length) setQueue((shown) => (shown.length ? shown : visible))
    }
    void check()
    const onFocus = () => void check()
    addEventListener('focus', onFocus)
    return () => {
      isWanted = false
      removeEventListener('focus', onFocus)
    }
  }, [mayShow, current])

  function handleDismissAnnouncement() {
    if (!current) return
    const dismissed = parseDismissed(settingsService.get(DISMISSED), ' during dismiss')
    settingsService.setSetting(DISMISSED, JSON.stringify([...dismissed, current.id]))
    setQueue((shown) => shown.slice(1))
  }
  return { currentAnnouncement: mayShow ? current : null, handleDismissAnnouncement }
}
