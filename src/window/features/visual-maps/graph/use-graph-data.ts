import { useEffect, useState } from 'react'
import { throttledReload } from '#core/lib/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { backlinksService } from '#editor/panels/backlinks-service.ts'
import { buildGraphData, type GraphData, type GraphRows } from './graph-model.ts'

const EVERY = 1000

/** The graph of the vault, which follows its changes. Null until it has been read. */
export function useGraphData(showImplicit: boolean): GraphData | null {
  const [data, setData] = useState<GraphData | null>(null)
  useEffect(() => {
    let rows: GraphRows = { links: [], noteTags: [] }
    let isWanted = true
    async function load(): Promise<void> {
      try {
        const [links, noteTags] = await Promise.all([
          backlinksService.getAllBacklinks(),
          backlinksService.getAllNoteTags(),
        ])
        rows = { links, noteTags }
      } catch (error) {
        // The links as they were are better than none.
        console.warn('[graph] the links could not be read:', error)
      }
      const read = await buildGraphData(appStore.getState().notes, rows, showImplicit, () => isWanted)
      if (read) setData(read)
    }

    const reload = throttledReload(load, { every: EVERY })
    reload.request()
    const stopNotes = appStore.subscribe((state, before) => {
      if (state.notes !== before.notes) reload.request()
    })
    // The index reads a note some time after it was saved.
    const stopIndex = findAppBridge()?.onIndexingComplete?.(reload.request)
    return () => {
      isWanted = false
      reload.cancel()
      stopNotes()
      stopIndex?.()
    }
  }, [showImplicit])
  return data
}
