import { StateField, type EditorState, type Extension } from '@codemirror/state'
import {
  Direction,
  keymap,
  showTooltip,
  type EditorView,
  type Rect,
  type Tooltip,
  type TooltipView,
} from '@codemirror/view'
import { createRoot } from 'react-dom/client'
import { MobileSelectionToolbar, SelectionToolbar } from './selection-toolbar.tsx'

const HOST = 'cm-selection-toolbar'
const MARGIN = 8
const GAP = 2

/**
 * Returns where the selection begins on the screen. If it begins further up, returns the top of the view, and if none
 * of it is visible, null.
 */
function startOf(view: EditorView, dom: HTMLElement, position: number): Rect | null {
  const spot = view.coordsAtPos(position)
  const { top } = view.scrollDOM.getBoundingClientRect()
  if (spot && spot.bottom > top) return spot
  const firstShown = view.lineBlockAtHeight(top - view.documentTop).from
  if (position > firstShown || view.state.selection.main.to <= firstShown) return null
  const { left, right } = view.coordsAtPos(firstShown) ?? view.contentDOM.getBoundingClientRect()
  const under = top + MARGIN + dom.offsetHeight
  return { left, right, top: under, bottom: under }
}

/**
 * Returns the toolbar's position, which begins where the text does, also in lines from right to left. The toolbar
 * doesn't cover the other pane.
 */
function placeFor(view: EditorView, dom: HTMLElement, position: number): Rect {
  const spot = startOf(view, dom, position)
  // The toolbar isn't shown, either.
  if (!spot) return spot!
  const { left: first, right: last } = view.scrollDOM.getBoundingClientRect()
  const { offsetWidth: width } = dom
  const wanted = view.textDirectionAt(position) === Direction.RTL ? spot.right - width : spot.left
  const start = Math.max(first + MARGIN, Math.min(wanted, last - width - MARGIN))
  // An editor that is all from right to left puts the toolbar's end there.
  const left = view.textDirection === Direction.RTL ? start + width : start
  // The "#" of a heading is lower than its words.
  const end = view.coordsAtPos(view.state.selection.main.to, -1)
  const line = end && end.top < spot.bottom ? end : spot
  return {
    left,
    right: left,
    top: Math.min(spot.top, line.top) - GAP,
    bottom: Math.max(spot.bottom, line.bottom) + GAP,
  }
}

const drawn =
  (Toolbar: typeof SelectionToolbar) =>
  (view: EditorView): TooltipView => {
    const dom = document.createElement('div')
    dom.className = HOST
    const root = createRoot(dom)
    root.render(<Toolbar view={view} />)
    return {
      dom,
      getCoords: (position) => placeFor(view, dom, position),
      // The editor may be taken down while React draws the screen around it.
      destroy: () => queueMicrotask(() => root.unmount()),
    }
  }

/** Editors keep the element while these stay the same. */
const toolbars = { desktop: drawn(SelectionToolbar), mobile: drawn(MobileSelectionToolbar) }

function focusToolbar({ dom }: EditorView): boolean {
  const button = dom.querySelector<HTMLElement>(`.${HOST} button`)
  button?.focus()
  return button !== null
}

/** What can be done with the selected text, beside it. F10 leads there from the text. */
export function selectionToolbarField(variant: 'desktop' | 'mobile' = 'desktop'): Extension {
  function tooltipFor({ readOnly, selection: { main } }: EditorState): Tooltip | null {
    if (readOnly || main.empty) return null
    return { pos: main.from, end: main.to, above: variant === 'desktop', create: toolbars[variant] }
  }
  const field = StateField.define<Tooltip | null>({
    create: tooltipFor,
    update: (tooltip, { state, docChanged, selection, reconfigured }) =>
      docChanged || selection || reconfigured ? tooltipFor(state) : tooltip,
    provide: (tooltip) => showTooltip.from(tooltip),
  })
  return [field, keymap.of([{ key: 'F10', run: focusToolbar }])]
}
