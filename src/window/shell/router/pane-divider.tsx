import type { KeyboardEvent } from 'react'
import { followPointer } from '#core/ui/parts/follow-pointer.ts'
import { appStore } from '#core/workspace/index.ts'
import { splitPanesController } from './split-panes-controller.ts'

const MIN = 20
const MAX = 80

/** The line between the panes. The user moves it with the pointer or the arrow keys. */
export function PaneDivider() {
  const { orientation, dividerPosition } = appStore((state) => state.splitView)
  const sideBySide = orientation === 'horizontal'

  function moveTo({ clientX, clientY }: PointerEvent, area: DOMRect) {
    const part = sideBySide ? (clientX - area.left) / area.width : (clientY - area.top) / area.height
    splitPanesController.setDividerPosition(part * 100)
  }

  function press(event: KeyboardEvent) {
    const step = event.shiftKey ? 10 : 2
    const { setDividerPosition, nudgeDivider, resetDivider } = splitPanesController
    const actions: Record<string, () => void> = {
      [sideBySide ? 'ArrowLeft' : 'ArrowUp']: () => nudgeDivider(-step),
      [sideBySide ? 'ArrowRight' : 'ArrowDown']: () => nudgeDivider(step),
      Home: () => setDividerPosition(MIN),
      End: () => setDividerPosition(MAX),
      Enter: () => resetDivider('divider'),
      Backspace: () => resetDivider('divider'),
    }
    if (!Object.hasOwn(actions, event.key)) return
    event.preventDefault()
    actions[event.key]!()
  }

  return (
    <div
      className="pane-divider"
      role="separator"
      tabIndex={0}
      aria-label="Resize split panes"
      aria-orientation={sideBySide ? 'vertical' : 'horizontal'}
      aria-valuenow={Math.round(dividerPosition)}
      aria-valuemin={MIN}
      aria-valuemax={MAX}
      data-tip="Drag to resize - double-click to reset"
      onPointerDown={(event) => {
        const area = event.currentTarget.parentElement!.getBoundingClientRect()
        followPointer(event, (moved) => moveTo(moved, area))
      }}
      onDoubleClick={() => splitPanesController.resetDivider('divider')}
      onKeyDown={press}
    />
  )
}
