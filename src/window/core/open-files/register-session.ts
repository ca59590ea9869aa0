import { waitingText, whyUnsaved } from '#shared/files/index.ts'
import { isAtOrBelow, pathAfterMove, pathBaseName } from '#shared/paths/index.ts'
import { answerSaveRequests } from '../note-files/answer-save-requests.ts'
import { stripKnownNoteSuffix } from '../note-files/note-paths.ts'
import { EDITOR_SAVE_REQUIRED, openEditorRegistry } from '../note-files/open-editor-registry.ts'
import { uiController } from '../workspace/ui-controller.ts'

/** An open file that may hold unsaved changes. */
export interface OpenSession {
  readonly path: string
  /** Why the last failed save failed. */
  readonly failure: unknown
  /** False if that failed. */
  save(trigger: 'registry'): Promise<boolean>
  pause(isPaused: boolean): void
  follow(newPath: string): void
  /** Called after any file or folder was moved, for what names others by their path. */
  fileMoved?(from: string, to: string): void
  /** Returns false if something is unsaved and could not be kept. */
  keepCopy(): Promise<boolean>
}

const SLOW_SAVE_MS = 500

export const notSaved = (thing: string): string => `Could not save this ${thing}. Please retry before closing it.`

/** Has the session saved before its file is moved, deleted or changed, and before the window closes. */
export function registerSession(session: OpenSession, thing: string): () => void {
  answerSaveRequests(() => uiController.showToast(notSaved(thing), 'error'))
  return openEditorRegistry.register({
    path: () => session.path,
    pause: (isPaused) => session.pause(isPaused),
    async flush(accepts) {
      if (!accepts(session.path)) return
      // Large drawings take seconds to compress, and the program may not wait for them.
      const timer = setTimeout(() => void session.keepCopy(), SLOW_SAVE_MS)
      const isSaved = await session.save('registry')
      clearTimeout(timer)
      if (!isSaved) throw new Error(EDITOR_SAVE_REQUIRED)
    },
    rename(oldPath, newPath) {
      session.fileMoved?.(oldPath, newPath)
      if (isAtOrBelow(session.path, oldPath)) session.follow(pathAfterMove(session.path, oldPath, newPath))
    },
    keepCopy: () => session.keepCopy(),
    whyUnsaved: () => whyUnsaved(session.path, session.failure),
  })
}

export const tellFailure = (path: string, error: unknown, message: string, kept: string): void =>
  uiController.showToast(waitingText(path, error, kept) ?? `${message} ${whyUnsaved(path, error)}`, 'error')

export function tellOtherKept(thing: string, copy: string): void {
  const title = stripKnownNoteSuffix(pathBaseName(copy))
  uiController.showToast(`This ${thing} was changed by another program. Its version is now in "${title}"`, 'warning')
}
