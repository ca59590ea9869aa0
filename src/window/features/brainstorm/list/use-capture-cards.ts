import { useEffect, useState } from 'react'
import type { BrainstormCardInput } from '#shared/brainstorm/index.ts'
import { createNewestOnly } from '#core/lib/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { latestCaptureCards, subscribeInboxCapturesChanged } from '#features/inbox/index.ts'
import type { BoardMaterial } from './board-material.ts'

/** Cards of what the inbox shows besides notes. Null until they are read. */
export function useCaptureCards(material: BoardMaterial | null): readonly BrainstormCardInput[] | null {
  const vaultPath = appStore((state) => state.vaultPath)
  const [cards, setCards] = useState<readonly BrainstormCardInput[] | null>(null)
  // What was noted down by quick capture is in both.
  const hasNotes = Boolean(material?.captures.length)
  useEffect(() => {
    const startLoad = createNewestOnly()
    function load() {
      const isNewest = startLoad()
      latestCaptureCards(vaultPath, !hasNotes).then(
        (found) => isNewest() && setCards(found),
        (error: unknown) => {
          console.error('[Brainstorm] reading captures failed:', error)
          if (isNewest()) setCards((known) => known ?? [])
        },
      )
    }
    load()
    const unsubscribe = subscribeInboxCapturesChanged(load)
    return () => {
      unsubscribe()
      startLoad()
    }
  }, [vaultPath, hasNotes])
  return cards
}
