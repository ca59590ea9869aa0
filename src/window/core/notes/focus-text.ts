import { useEffect } from 'react'
import { isMarkdownNotePath } from '#shared/paths/index.ts'
import { holdKeysFor } from '../registry/typed-ahead.ts'
import { fileViewFor } from '../registry/views.ts'
import { focusedPath } from '../workspace/active-note.ts'
import { appStore } from '../workspace/app-store.ts'
import { editorPanelsStore } from '../workspace/editor-panels-store.ts'
import { activeTabIdOf, focusedPaneOf } from '../workspace/tab-changes.ts'
import { notesController } from './notes-controller.ts'

/** Puts the cursor back into the note of the pane that has the focus. */
export const focusText = () =>
  document
    .querySelector<HTMLElement>(
      `[data-pane="${focusedPaneOf(appStore.getState())}"] .cm-content[contenteditable="true"]`,
    )
    ?.focus({ preventScroll: true })

/** Opens a note to write in it; a view takes the focus only when no field or list holds it. */
export function openToWrite(path: string, beside = false, source?: string) {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  const isOpen = focusedPath() === path
  notesController.open(path, beside, source)
  if (isOpen) focusText()
}

function untilFocusIsTaken(): Promise<void> {
  const { editorFocusRequestId } = editorPanelsStore.getState()
  return new Promise((resolve) => {
    const remove = editorPanelsStore.subscribe(({ pendingEditorFocus }) => {
      if (pendingEditorFocus?.requestId === editorFocusRequestId) return
      remove()
      resolve()
    })
  })
}

/**
 * The note that was just opened takes the cursor as soon as it is shown, from whatever field has it: where it was left,
 * or at the start. `goesOn` puts it at the end instead of the start, since words before a heading would break it.
 */
export function writeIn(path: string, goesOn = false): void {
  const state = appStore.getState()
  const tabId = activeTabIdOf(state, focusedPaneOf(state))
  if (tabId) editorPanelsStore.getState().requestEditorFocus(path, tabId, goesOn)
  // Other kinds of files have no text to write in.
  const isText = tabId !== null && isMarkdownNotePath(path) && fileViewFor(path)?.id === 'note'
  holdKeysFor(isText ? untilFocusIsTaken() : undefined)
}

/** For what comes and goes beside the note: when it takes the focus along, the user writes on. */
export function useTextAfter(isShown: boolean): void {
  useEffect(() => {
    if (isShown) return () => void (document.activeElement === document.body && focusText())
  }, [isShown])
}
