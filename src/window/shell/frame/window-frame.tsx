import { Minus, Square, X } from 'lucide-react'
import type { PointerEvent } from 'react'
import { shell, type ResizeEdge } from '#core/runtime/index.ts'
import { openEditors } from '#core/services/open-editors.ts'
import { ask, Icon } from '#core/ui/index.ts'

/** Text that could not be saved holds the window open, unless the user lets it go. */
async function closeWindow() {
  const lost = await openEditors.flush()
  const question = {
    title: 'Close without saving?',
    text: 'The last changes could not be written to the disk. They are lost when the window closes.',
    action: 'Close anyway',
    danger: true,
  }
  if (lost.length === 0 || (await ask(question))) await shell.close()
}

export const WindowButtons = () => (
  <div className="window-buttons">
    <button type="button" aria-label="Minimize" onClick={() => void shell.minimize()}>
      <Icon of={Minus} />
    </button>
    <button type="button" aria-label="Maximize" onClick={() => void shell.maximize()}>
      <Icon of={Square} />
    </button>
    <button type="button" aria-label="Close" className="close" onClick={() => void closeWindow()}>
      <Icon of={X} />
    </button>
  </div>
)

const onTool = (event: PointerEvent | React.MouseEvent) =>
  event.target instanceof Element && event.target.closest('button, input, a, [role="tab"], .tab') !== null

/** For the free parts of the bar at the top: the window is moved and maximised by them. */
export const dragHandle = {
  onPointerDown(event: PointerEvent) {
    if (event.button === 0 && event.detail < 2 && !onTool(event)) void shell.startMove()
  },
  onDoubleClick(event: React.MouseEvent) {
    if (!onTool(event)) void shell.maximize()
  },
}

const edges: ResizeEdge[] = ['n', 's', 'e', 'w', 'ne', 'nw', 'se', 'sw']

export const WindowEdges = () =>
  shell.canMove() &&
  edges.map((edge) => (
    <div key={edge} className={`edge ${edge}`} onPointerDown={(event) => event.button === 0 && void shell.startResize(edge)} />
  ))
