import { EditorView } from '@codemirror/view'
import { shellController } from '#core/platform/shell-controller.ts'
import { findAnchorLine } from './anchors.ts'
import { elementUnder, isModClick, positionUnder, consume } from './pointer.ts'

const isOutside = (url: string) => /^(?:https?:\/\/|mailto:)/i.test(url)
const inlineLink = /\[[^\]]{1,1000}\]\(([^)]{1,5000})\)/g

/** The address of the link in the text that an element shows; null for images and where there is none. */
function addressInLine(view: EditorView, element: HTMLElement): string | null {
  const position = view.posAtDOM(element)
  const line = view.state.doc.lineAt(position)
  const offset = position - line.from
  for (const link of line.text.matchAll(inlineLink)) {
    if (offset < link.index || offset > link.index + link[0].length) continue
    return line.text[link.index - 1] === '!' ? null : link[1]!.trim().replace(/(?<!\s)\s+["'(].*$/, '')
  }
  return null
}

/** With the modifier held, links open: those within the note by scrolling there. */
export const linkClickHandler = (scrollToLine: (line: number) => void) =>
  EditorView.domEventHandlers({
    mousedown(event, view) {
      const link = elementUnder(event, '.cm-md-link')
      if (!link || event.button !== 0 || !isModClick(event)) return false
      const known = link.dataset.url
      const url = known && (known.startsWith('#') || isOutside(known)) ? known : addressInLine(view, link)
      if (url?.startsWith('#')) {
        const line = findAnchorLine(view.state, url.slice(1))
        if (line !== null) scrollToLine(line)
        return consume(event)
      }
      if (!url || !isOutside(url)) return false
      shellController.openExternal(url)
      return consume(event)
    },
  })

const bareUrl = /https?:\/\/[^\s<>[\]()]+/g

/** Addresses that stand in the text as they are. */
export const urlClickHandler = EditorView.domEventHandlers({
  mousedown(event, view) {
    if (event.button !== 0 || event.detail > 1 || !isModClick(event)) return false
    const position = positionUnder(view, event)
    if (position === null) return false
    const line = view.state.doc.lineAt(position)
    const offset = position - line.from
    for (const { 0: found, index } of line.text.matchAll(bareUrl)) {
      const url = found.replace(/(?<![.,;:!?)])[.,;:!?)]+$/, '')
      const isUnder = offset >= index && offset <= index + url.length
      if (!isUnder || line.text.slice(0, index).endsWith('](')) continue
      shellController.openExternal(url)
      return consume(event)
    }
    return false
  },
})
