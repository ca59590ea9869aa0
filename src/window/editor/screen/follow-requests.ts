import { editorPanelsStore } from '#core/workspace/index.ts'
import { frontMatterOf } from '#shared/markdown/index.ts'
import { findAnchorLine } from '../extensions/links-and-menus/index.ts'
import { awaitedPlace } from './linked-notes.ts'
import type { MarkdownEditor } from './markdown-editor.ts'

/** Puts the cursor where another screen has asked for it. */
export function followRequests(editor: MarkdownEditor): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  function answer() {
    const { pendingScrollLine, pendingEditorFocus, setPendingScrollLine, consumeEditorFocus } =
      editorPanelsStore.getState()
    const { state, path } = editor.shown.getState()
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    const isAsked = pendingEditorFocus?.tabId === editor.tabId && pendingEditorFocus.path === editor.wantedPath
    const asked = isAsked ? pendingEditorFocus : null
    // The keys wait for the text, and there is none to come.
    if (asked && (state === 'locked' || state === 'unreadable')) consumeEditorFocus(asked.requestId)
    if (state !== 'loaded') return
    const { place } = awaitedPlace.getState()
    if (place?.path === path) {
      awaitedPlace.setState({ place: null })
      const line = findAnchorLine(editor.view.state, place.anchor)
      if (line !== null) editor.scrollToLine(line, 'heading')
    }
    if (pendingScrollLine !== null) {
      timer = setTimeout(() => {
        editor.scrollToLine(pendingScrollLine, 'pending line')
        setPendingScrollLine(null)
      }, 100)
    }
    if (!asked) return
    frame = requestAnimationFrame(() => {
      const { doc, selection } = editor.view.state
      if (asked.goesOn && selection.main.head <= frontMatterOf(doc.toString()).length)
        editor.view.dispatch({ selection: { anchor: doc.length }, scrollIntoView: true })
      editor.view.focus()
      consumeEditorFocus(asked.requestId)
    })
  }
  const removers = [editorPanelsStore.subscribe(answer), awaitedPlace.subscribe(answer), editor.shown.subscribe(answer)]
  answer()
  return () => {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    for (const remove of removers) remove()
  }
}
