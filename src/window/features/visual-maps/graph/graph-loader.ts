import { throttledReload } from '#core/lib/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { backlinksService } from '#editor/panels/backlinks-service.ts'
import { buildGraphData, type GraphData, type GraphRows } from './graph-model.ts'

const EVERY = 1000

/** Reads the graph, and again after each change of the vault, but only while it is shown. */
export function createGraphLoader(onData: (data: GraphData) => void) {
  let rows: GraphRows = { links: [], noteTags: [] }
  let areRowsNew = false
  let isShown = false
  let isClosed = false
  let showImplicit = false

  async function load(): Promise<void> {
    if (!isShown || isClosed) return
    if (!areRowsNew) {
      areRowsNew = true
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
    }
    const withImplicit = showImplicit
    const isWanted = () => !isClosed && withImplicit === showImplicit
    const data = await buildGraphData(appStore.getState().notes, rows, showImplicit, isWanted)
    if (data) onData(data)
  }

  const reload = throttledReload(load, { every: EVERY })
  const vaultChanged = () => {
    areRowsNew = false
    if (isShown) reload.request()
  }
  const stopNotes = appStore.subscribe((state, before) => {
    if (state.notes !== before.notes) vaultChanged()
  })
  // The index reads a note some time after it was saved.
  const stopIndex = findAppBridge()?.onIndexingComplete?.(vaultChanged)

  return {
    show(shown: boolean): void {
      isShown = shown
      if (shown && !areRowsNew) reload.request()
    },
    setShowImplicit(shown: boolean): void {
      if (showImplicit === shown) return
      showImplicit = shown
      void load()
    },
    close(): void {
      isClosed = true
      reload.cancel()
      stopNotes()
      stopIndex?.()
    },
  }
}
