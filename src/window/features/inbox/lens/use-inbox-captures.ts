import { useEffect, useState } from 'react'
import { createNewestOnly } from '#core/lib/index.ts'
import { uiController } from '#core/workspace/index.ts'
import type { InboxCapture } from '../capture-types.ts'
import { listCaptures, subscribeInboxCapturesChanged, type WantedCaptures } from '../inbox-capture-store.ts'
import { refreshUrlCapturePreviews } from '../refresh-previews.ts'

/** Cards of captures that have not changed are not rendered again. */
function keepUnchanged(before: readonly InboxCapture[] | null, found: readonly InboxCapture[]): InboxCapture[] {
  const known = new Map(before?.map((item) => [item.id, item]))
  return found.map((item) => {
    const old = known.get(item.id)
    return old?.updatedAt === item.updatedAt ? old : item
  })
}

/** Returns null until they are read. Follows every change, also by other windows. */
export function useInboxCaptures(wanted: WantedCaptures): readonly InboxCapture[] | null {
  const key = JSON.stringify(wanted)
  const [captures, setCaptures] = useState<readonly InboxCapture[] | null>(null)
  useEffect(() => {
    const startLoad = createNewestOnly()
    async function load(): Promise<InboxCapture[]> {
      const isNewest = startLoad()
      try {
        const found = await listCaptures(JSON.parse(key) as WantedCaptures)
        if (isNewest()) setCaptures((before) => keepUnchanged(before, found))
        return found
      } catch (error) {
        console.warn('[InboxLens] could not load captures:', error)
        if (isNewest()) uiController.showToast('Could not load captures', 'error')
        return []
      }
    }
    load()
      .then((found) => refreshUrlCapturePreviews(found))
      .catch((error) => console.warn('[InboxLens] could not refresh previews:', error))
    const unsubscribe = subscribeInboxCapturesChanged(() => void load())
    return () => {
      unsubscribe()
      startLoad()
    }
  }, [key])
  return captures
}
