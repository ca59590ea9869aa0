import { EditorView, ViewPlugin } from '@codemirror/view'
import { shellController } from '#core/platform/shell-controller.ts'

const outside = /^(?:https?|mailto|tel):/i

/**
 * Links in rendered HTML, table cells and titles are real ones. Followed by the page itself, they would replace the
 * application; they open outside of it instead.
 */
export const renderedLinks = ViewPlugin.define((view: EditorView) => {
  const follow = (event: MouseEvent) => {
    const link = event.target instanceof Element ? event.target.closest('a[href], area[href]') : null
    if (!link || !view.dom.contains(link)) return
    event.preventDefault()
    const address = link.getAttribute('href') ?? ''
    if (event.button <= 1 && outside.test(address)) void shellController.openExternal(address)
  }
  view.dom.addEventListener('click', follow)
  view.dom.addEventListener('auxclick', follow)
  return {
    destroy() {
      view.dom.removeEventListener('click', follow)
      view.dom.removeEventListener('auxclick', follow)
    },
  }
})
