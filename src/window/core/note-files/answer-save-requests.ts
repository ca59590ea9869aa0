import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'
import { openEditorRegistry } from './open-editor-registry.ts'

/** The page may stay after all. */
const UNLOCK_AFTER_MS = 10_000

/** No editor is left, and what can't be saved is there again at the next start. */
async function saveBeforeLeaving(onFailure: () => void) {
  const unlock = openEditorRegistry.lock()
  setTimeout(unlock, UNLOCK_AFTER_MS)
  try {
    await openEditorRegistry.flush()
  } catch (error) {
    unlock()
    onFailure()
    await openEditorRegistry.keepCopies()
    throw error
  }
}

let isAnswering = false

/** Saves open files when the main process asks for it: before one is changed, and before the page closes. */
export function answerSaveRequests(onFailure: () => void): void {
  if (isAnswering) return
  isAnswering = true
  addEventListener(SAVE_EVENT, (event) => {
    const { path, wait } = (event as CustomEvent<SaveRequest>).detail
    wait(path === undefined ? saveBeforeLeaving(onFailure) : openEditorRegistry.flush(path))
  })
}
