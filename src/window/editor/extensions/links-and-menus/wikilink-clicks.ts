import { EditorView } from '@codemirror/view'
import { shellController } from '#core/platform/shell-controller.ts'
import { elementUnder, isModClick, positionUnder, take } from './pointer.ts'
import { wikilinkTargetAt, wikilinkTargetOf } from './wikilink-target.ts'

export interface WikilinkOptions {
  /** The note that a link's target names. */
  resolve(name: string): { path: string } | null | undefined
  open(path: string, newTab: boolean): void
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
  return wikilinkTargetOf(view, link)
}

export function wikilinkClickHandler({ resolve, open, create, rawMode = false }: WikilinkOptions) {
  function follow(event: MouseEvent, view: EditorView): boolean {
    const target = followedTarget(event, view, rawMode)
    if (!target) return false
    const note = resolve(target)
    if (note) open(note.path, event.button === 1 || (rawMode ? event.shiftKey : isModClick(event)))
    else create?.(target)
    return take(event)
  }
  return EditorView.domEventHandlers({
    click: follow,
    // The middle button makes no click.
    mousedown: (event, view) => event.button === 1 && follow(event, view),
    contextmenu(event, view) {
      const link = elementUnder(event, '.cm-wikilink')
      const noteName = link && wikilinkTargetOf(view, link)
      if (!noteName) return false
      const notePath = resolve(noteName)?.path ?? null
      return shellController.showWikilinkContextMenu({ notePath, noteName, exists: notePath !== null }) && take(event)
    },
  })
}
