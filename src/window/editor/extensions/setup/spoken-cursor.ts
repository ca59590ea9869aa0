import { EditorView } from '@codemirror/view'

interface Place {
  node: Node
  offset: number
}

/** Parts of the editor that its types leave out: the observer of its elements, and the object behind each text node. */
interface WithObserver {
  observer: { ignore(change: () => void): void; setSelectionRange(anchor: Place, head: Place): void }
}
interface DrawnText extends Text {
  cmTile: { setDOM(node: Text): void }
}

function replaceNode(view: EditorView, old: DrawnText, selection: Selection) {
  const { observer } = view as unknown as WithObserver
  const fresh = document.createTextNode(old.data)
  const placeIn = (node: Node | null, offset: number): Place => ({ node: node === old ? fresh : node!, offset })
  const anchor = placeIn(selection.anchorNode, selection.anchorOffset)
  const head = placeIn(selection.focusNode, selection.focusOffset)
  observer.ignore(() => {
    old.replaceWith(fresh)
    old.cmTile.setDOM(fresh)
    selection.setBaseAndExtent(anchor.node, anchor.offset, head.node, head.offset)
    observer.setSelectionRange(anchor, head)
  })
}

/** The browser's cursor position in the last frame. */
const seen = new WeakMap<EditorView, Place & { position: number }>()

/**
 * Editors whose cursor the user has moved since the last frame. While a word is composed or a key is held, the text
 * node must stay the same.
 */
const moved = new WeakSet<EditorView>()

function see(view: EditorView) {
  moved.delete(view)
  const selection = document.getSelection()
  if (!view.hasFocus || !selection?.focusNode) return
  const { focusNode: node, focusOffset: offset } = selection
  seen.set(view, { node, offset, position: view.state.selection.main.head })
}

/**
 * Replaces the text node when the cursor comes to another line. The editor reuses the text nodes of the line before, so
 * the browser may see no movement, and screen readers stay silent.
 */
export const spokenCursor = EditorView.updateListener.of(({ view, docChanged, transactions }) => {
  if (!view.hasFocus) return
  if (transactions.some((transaction) => transaction.isUserEvent('select'))) moved.add(view)
  const selection = document.getSelection()
  const node = selection?.focusNode
  const last = seen.get(view)
  const isMoved = moved.has(view) && last?.position !== view.state.selection.main.head
  const seemsUnmoved = last?.node === node && last?.offset === selection?.focusOffset
  if (isMoved && seemsUnmoved && !docChanged && !view.composing && node instanceof Text && 'cmTile' in node)
    replaceNode(view, node as DrawnText, selection!)
  requestAnimationFrame(() => see(view))
})
