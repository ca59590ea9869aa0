import type { EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { shellController } from '#core/platform/shell-controller.ts'
import { linkResolver, type LinkPlace } from './link-resolver.ts'
import { elementUnder, isModClick, positionUnder, consume } from './pointer.ts'
import { wikilinkTargetAt } from './wikilink-target.ts'

export interface WikilinkOptions {
  open(place: LinkPlace, newTab: boolean): void
  /** Without it, a link to a missing note leads nowhere. */
  create?(name: string): void
  rawMode?: boolean
}

/** The target of the link that a click follows; null when it only places the cursor. */
function followedTarget(event: MouseEvent, view: EditorView, rawMode: boolean): string | null {
  const isMiddle = event.button === 1
  if (event.button > 1 || event.detail > 1) return null
  if (view.state.selection.ranges.some((range) => !range.empty)) return null
  if (rawMode) {
    const position = isModClick(event) || isMiddle ? positionUnder(view, event) : null
    return position === null ? null : wikilinkTargetAt(view, position)
  }
  const link = elementUnder(event, '.cm-wikilink')
  if (!link) return null
  const isPlain = !isMiddle && !isModClick(event)
  if (isPlain && (event.altKey || event.shiftKey || link.classList.contains('cm-wikilink-active'))) return null
  return link.dataset.wikilinkTarget ?? null
}

export function wikilinkClickHandler({ open, create, rawMode = false }: WikilinkOptions) {
  let before: EditorState | undefined
  function follow(event: MouseEvent, view: EditorView): boolean {
    const target = followedTarget(event, view, rawMode)
    if (!target) return false
    // The press has put the cursor into the link. Whoever comes back goes on writing, or follows it again.
    if (before?.doc === view.state.doc) view.dispatch({ selection: before.selection })
    before = undefined
    const place = view.state.facet(linkResolver)(target)
    if (place) open(place, event.button === 1 || (rawMode ? event.shiftKey : isModClick(event)))
    // As long as that is unknown, the note may well be there.
    else if (place === null) create?.(target)
    return consume(event)
  }
  return EditorView.domEventHandlers({
    click: follow,
    // The middle button makes no click.
    mousedown(event, view) {
      before = view.state
      return event.button === 1 && follow(event, view)
    },
    contextmenu(event, view) {
      const noteName = elementUnder(event, '.cm-wikilink')?.dataset.wikilinkTarget
      const place = noteName ? view.state.facet(linkResolver)(noteName) : undefined
      if (!noteName || place === undefined) return false
      const notePath = place?.path ?? null
      return (
        shellController.showWikilinkContextMenu({ notePath, noteName, exists: notePath !== null }) && consume(event)
      )
    },
  })
}
