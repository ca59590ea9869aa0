import type { BridgeRequests } from '#shared/channels/protocol.ts'

type Ask = <Name extends keyof BridgeRequests>(name: Name, ...args: Parameters<BridgeRequests[Name]>) => unknown

const EDGE = 5
const notDraggable = 'button, a, input, textarea, select, [contenteditable], [role="tab"], [data-no-drag]'

/** The edge or corner under the pointer, such as "bottom-right", or nothing. */
function edgeAt(x: number, y: number): string {
  const vertical = y < EDGE ? 'top' : y >= innerHeight - EDGE ? 'bottom' : ''
  const horizontal = x < EDGE ? 'left' : x >= innerWidth - EDGE ? 'right' : ''
  return [vertical, horizontal].filter(Boolean).join('-')
}

const cursors: Record<string, string> = {
  top: 'ns-resize',
  bottom: 'ns-resize',
  left: 'ew-resize',
  right: 'ew-resize',
  'top-left': 'nwse-resize',
  'bottom-right': 'nwse-resize',
  'top-right': 'nesw-resize',
  'bottom-left': 'nesw-resize',
}

/**
 * A window without a system frame: the page's regions marked `data-drag-region` move it, its edges resize it and a
 * double click on such a region maximises it.
 */
export function followWindowFrame(ask: Ask, resizable: boolean) {
  const draggable = (target: EventTarget | null) =>
    target instanceof Element && target.closest('[data-drag-region]') !== null && !target.closest(notDraggable)

  if (resizable) {
    let shown = ''
    addEventListener('pointermove', ({ clientX, clientY, buttons }) => {
      const edge = buttons ? shown : edgeAt(clientX, clientY)
      if (edge === shown) return
      shown = edge
      document.documentElement.style.cursor = cursors[edge] ?? ''
    })
  }
  addEventListener(
    'pointerdown',
    (event) => {
      if (event.button !== 0) return
      const edge = resizable && edgeAt(event.clientX, event.clientY)
      if (edge) {
        event.preventDefault()
        event.stopPropagation()
        ask('bridge:window-resize', edge)
      } else if (draggable(event.target) && event.detail < 2) {
        ask('bridge:window-move')
      }
    },
    true,
  )
  // The text in which the user writes keeps the cursor, and none is selected while the window moves.
  addEventListener('mousedown', (event) => void (draggable(event.target) && event.preventDefault()), true)
  addEventListener('dblclick', (event) => {
    if (resizable && draggable(event.target)) void window.appBridge?.windowMaximize()
  })
}
