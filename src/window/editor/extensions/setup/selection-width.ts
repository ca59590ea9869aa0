import { ViewPlugin, type EditorView } from '@codemirror/view'

const overhang = 2

function readClip({ contentDOM, scrollDOM }: EditorView) {
  const layer = scrollDOM.querySelector<HTMLElement>(':scope > .cm-selectionLayer')
  if (!layer) return null
  // Measured here, because the selection layer has no position yet when a selection begins.
  const origin = scrollDOM.getBoundingClientRect().left + scrollDOM.clientLeft - scrollDOM.scrollLeft
  const { left, right } = contentDOM.getBoundingClientRect()
  const { paddingLeft, paddingRight } = getComputedStyle(contentDOM)
  const from = left + Number.parseFloat(paddingLeft) - overhang - origin
  const to = right - Number.parseFloat(paddingRight) + overhang - origin
  return { layer, clip: `xywh(${from}px 0 ${to - from}px ${contentDOM.offsetHeight}px)` }
}

const clipSelection = {
  key: readClip,
  read: readClip,
  write(found: ReturnType<typeof readClip>) {
    if (found) found.layer.style.clipPath = found.clip
  },
}

/**
 * Limits a selection to the width of the text. If it has several rows, the editor also draws it over the margins of the
 * page.
 */
export const selectionWithinText = ViewPlugin.define((view) => {
  view.requestMeasure(clipSelection)
  return {
    update({ state, selectionSet, geometryChanged }) {
      const isDrawn = state.selection.ranges.some((range) => !range.empty)
      if (isDrawn && (selectionSet || geometryChanged)) view.requestMeasure(clipSelection)
    },
  }
})
