import type { KeyboardEvent, PointerEvent } from 'react'
import { uiController, uiStore } from '#core/workspace/index.ts'

/** Until it is pulled, the tree is as high as its column. */
export const UNTOUCHED_HEIGHT = 300
const DEFAULT_WIDTH = 300
const STEP = 16

const setWidth = (width: number) => uiStore.getState().setSidebarWidth(width)

/** A pixel more, lest the tree jump to the height of its column in passing. */
const setHeight = (height: number) => uiController.setFileTreeHeight(height === UNTOUCHED_HEIGHT ? height + 1 : height)

/** Follows the pointer while the button is down; the whole window shows what is going on. */
function pull(event: PointerEvent<HTMLElement>, cursor: string, move: (event: globalThis.PointerEvent) => void): void {
  if (event.button !== 0) return
  const grip = event.currentTarget
  const { style } = document.body
  const stop = new AbortController()
  const end = () => {
    stop.abort()
    style.cursor = style.userSelect = ''
    grip.classList.remove('pulled')
    document.documentElement.classList.remove('resizing')
  }
  event.preventDefault()
  grip.setPointerCapture(event.pointerId)
  style.cursor = cursor
  style.userSelect = 'none'
  grip.classList.add('pulled')
  document.documentElement.classList.add('resizing')
  grip.addEventListener('pointermove', move, { signal: stop.signal })
  for (const type of ['pointerup', 'lostpointercapture'] as const)
    grip.addEventListener(type, end, { signal: stop.signal })
}

/** Between the sidebar and the page: pulled, or moved with the arrow keys. */
export function WidthGrip() {
  const width = uiStore((state) => state.sidebarWidth)
  const sign = () => (document.documentElement.dir === 'rtl' ? -1 : 1)
  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'ArrowRight') setWidth(width + STEP * sign())
    else if (event.key === 'ArrowLeft') setWidth(width - STEP * sign())
  }
  return (
    <div
      className="bar-grip"
      role="separator"
      aria-orientation="vertical"
      aria-label="Width of the sidebar"
      aria-valuenow={width}
      aria-valuemin={220}
      aria-valuemax={480}
      tabIndex={0}
      onPointerDown={(event) => {
        const start = event.clientX
        pull(event, 'col-resize', (moved) => setWidth(width + (moved.clientX - start) * sign()))
      }}
      onDoubleClick={() => setWidth(DEFAULT_WIDTH)}
      onKeyDown={onKeyDown}
    />
  )
}

const heightAbove = (grip: HTMLElement) =>
  grip.previousElementSibling?.getBoundingClientRect().height ?? UNTOUCHED_HEIGHT

/** Below the tree. */
export function HeightGrip() {
  const height = uiStore((state) => state.fileTreeHeight)
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (event.key === 'ArrowDown') setHeight(heightAbove(event.currentTarget) + STEP)
    else if (event.key === 'ArrowUp') setHeight(heightAbove(event.currentTarget) - STEP)
  }
  return (
    <div
      className="height-grip"
      role="separator"
      aria-orientation="horizontal"
      aria-label="Height of the file tree"
      aria-valuenow={height}
      aria-valuemin={100}
      aria-valuemax={800}
      tabIndex={0}
      onPointerDown={(event) => {
        const start = event.clientY
        const from = heightAbove(event.currentTarget)
        pull(event, 'row-resize', (moved) => setHeight(Math.round(from + moved.clientY - start)))
      }}
      onDoubleClick={() => uiController.setFileTreeHeight(UNTOUCHED_HEIGHT)}
      onKeyDown={onKeyDown}
    />
  )
}
