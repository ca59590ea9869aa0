import { EditorView, ViewPlugin } from '@codemirror/view'
import { shellController } from '#core/platform/shell-controller.ts'
import { outsideAddress } from '../links-and-menus/link-address.ts'
import { linkResolver, markWikilinks } from '../links-and-menus/link-resolver.ts'
import { forceLivePreviewRefresh } from '../live-preview/index.ts'

/**
 * Links in rendered HTML, table cells and titles are real ones. Followed by the page itself, they would replace the
 * application; they open outside of it instead.
 */
export const renderedLinks = ViewPlugin.define((view: EditorView) => {
  const follow = (event: MouseEvent) => {
    const link = event.target instanceof Element ? event.target.closest('a[href], area[href]') : null
    if (!link || !view.dom.contains(link)) return
    event.preventDefault()
    const address = outsideAddress(link.getAttribute('href') ?? '')
    if (event.button <= 1 && address) void shellController.openExternal(address)
  }
  view.dom.addEventListener('click', follow)
  view.dom.addEventListener('auxclick', follow)
  return {
    update({ transactions, state }) {
      // Notes have come or gone.
      if (!transactions.some(({ effects }) => effects.some((effect) => effect.is(forceLivePreviewRefresh)))) return
      for (const drawn of view.contentDOM.querySelectorAll('.cm-table-container, .cm-callout-header')) {
        markWikilinks(drawn, state.facet(linkResolver))
      }
    },
    destroy() {
      view.dom.removeEventListener('click', follow)
      view.dom.removeEventListener('auxclick', follow)
    },
  }
})
