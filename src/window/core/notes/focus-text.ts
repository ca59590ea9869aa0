import { useEffect } from 'react'
import { holdKeysFor } from '../registry/typed-ahead.ts'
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

/** The note that was just opened takes the cursor as soon as it is shown, from whatever field has it. */
export function writeIn(path: string): void {
  void holdKeysFor()
  const state = appStore.getState()
  const tabId = activeTabIdOf(state, focusedPaneOf(state))
  if (tabId) editorPanelsStore.getState().requestEditorFocus(path, tabId)
}

/** For what comes and goes beside the note: when it takes the focus along, the user writes on. */
export function useTextAfter(isShown: boolean): void {
  useEffect(() => {
    if (isShown) return () => void (document.activeElement === document.body && focusText())
  }, [isShown])
}
