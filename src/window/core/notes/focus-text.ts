import { useEffect } from 'react'
import { isMarkdownNotePath } from '#shared/paths/index.ts'
import { holdKeysFor } from '../registry/typed-ahead.ts'
import { fileViewFor, mainViews } from '../registry/views.ts'
import { focusedPath } from '../workspace/active-note.ts'
import { appStore } from '../workspace/app-store.ts'
import { editorPanelsStore, type EditorFocusOptions } from '../workspace/editor-panels-store.ts'
import { activeTabIdOf, focusedPaneOf } from '../workspace/tab-changes.ts'
import { uiStore } from '../workspace/ui-store.ts'
import { notesController } from './notes-controller.ts'

/** A board contains the texts of its cards, so it comes before them. */
const WRITABLE = ':is([role="application"], .excalidraw[tabindex], .cm-content[contenteditable="true"])'

/** Puts the cursor back into the note of the pane that has the focus. Boards and drawings get the focus as a whole. */
export const focusText = () =>
  document
    .querySelector<HTMLElement>(`[data-pane="${focusedPaneOf(appStore.getState())}"] ${WRITABLE}`)
    ?.focus({ preventScroll: true })

/**
 * Must be called when an element gets the focus in which the user selects other things than text, such as a board or
 * the file tree. The browser would send Ctrl+X and Ctrl+V to the text that is still selected in a note. Its editor
 * selects it again once it has the focus.
 */
export const leaveText = () => getSelection()?.removeAllRanges()

/** Opens a note to write in it. Other views take the focus only when no field or list holds it. */
export function openToWrite(path: string, beside = false, source?: string) {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  notesController.open(path, beside, source)
  writeIn(path)
}

/** Whether the main area shows the file or will do so, be it as a board. */
function isShown(path: string): boolean {
  const state = appStore.getState()
  if (state.currentView === 'kanban-board') return state.activeKanbanBoardPath === path
  return !mainViews.find(state.currentView) && focusedPath(state) === path
}

/** Ends without the focus if the user goes elsewhere before the note has been read. */
function untilFocusIsTaken(): Promise<void> {
  const { editorFocusRequestId } = editorPanelsStore.getState()
  return new Promise((resolve) => {
    const check = () => {
      const { pendingEditorFocus } = editorPanelsStore.getState()
      if (pendingEditorFocus?.requestId === editorFocusRequestId && isShown(pendingEditorFocus.path)) return
      for (const remove of removers) remove()
      resolve()
    }
    // A rename changes the path in both stores, one after the other.
    const checkSoon = () => queueMicrotask(check)
    const removers = [editorPanelsStore.subscribe(checkSoon), appStore.subscribe(checkSoon)]
    check()
  })
}

/**
 * Gives the focus to the note that was just opened as soon as it has been read, and holds what is typed until then. The
 * cursor goes to the line that `findLine` finds in the text. Without one it stands where it was left, or at the start;
 * with `goesOn` at the end instead of the start, since words before a heading would break it, or where
 * `charactersBehind` says.
 */
export function writeIn(
  path: string,
  goesOn = false,
  place?: Pick<EditorFocusOptions, 'findLine' | 'charactersBehind'>,
): void {
  const state = appStore.getState()
  const tabId = activeTabIdOf(state, focusedPaneOf(state))
  const dialogs = [...document.querySelectorAll('[role="dialog"]')]
  if (tabId) editorPanelsStore.getState().requestEditorFocus(path, tabId, { goesOn, ...place, dialogs })
  // Only notes have a text in which the user can write.
  const isText = tabId !== null && isMarkdownNotePath(path) && fileViewFor(path)?.id === 'note'
  holdKeysFor(isText ? untilFocusIsTaken() : undefined)
}

/** Ends once a new note shows the field for its name, which stands in the head of the note. Zen mode hides that. */
export function untilNameIsAsked(): Promise<void> | undefined {
  const isAsked = () => uiStore.getState().zenMode || !editorPanelsStore.getState().newlyCreatedNotePath
  if (isAsked()) return
  return new Promise((resolve) => {
    const remove = editorPanelsStore.subscribe(() => {
      if (!isAsked()) return
      remove()
      resolve()
    })
  })
}

/** For what comes and goes beside the note: when it takes the focus along, the user writes on. */
export function useTextAfter(isShown: boolean): void {
  useEffect(() => {
    if (isShown) return () => void (document.activeElement === document.body && focusText())
  }, [isShown])
}
