import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useEscape } from '#core/ui/index.ts'
import type { Spot } from '#core/ui/parts/place.ts'
import { CARRIED_POPOVER_WIDTH, clampPlannerValue } from '../planner-view.ts'
import styles from './carried-over-popover.module.css'

/** The buttons that open the popover name it as what they control, and toggle it themselves. */
export const CARRIED_POPOVER_ID = 'planner-carried'

const MARGIN = 8
const HIGHEST = 320

interface CarriedOverPopoverProps {
  anchor: Spot
  label: string
  onClose(): void
  /** Task chips that can be dragged onto the grid. */
  children: ReactNode
}

/** The tasks that are still open from earlier days. */
export function CarriedOverPopover({ anchor, label, onClose, children }: CarriedOverPopoverProps) {
  const panel = useRef<HTMLDivElement>(null)
  const isDragged = useRef(false)
  const [isHidden, setHidden] = useState(false)
  const close = useEffectEvent(onClose)
  useEscape(panel, true, onClose)

  useEffect(() => {
    const stop = new AbortController()
    const isInside = ({ target }: Event) => target instanceof Node && Boolean(panel.current?.contains(target))
    const leave = (event: Event) => {
      const opener = event.target instanceof Element && event.target.closest(`[aria-controls="${CARRIED_POPOVER_ID}"]`)
      if (!isInside(event) && !opener) close()
    }
    const options = { capture: true, signal: stop.signal }
    addEventListener('pointerdown', leave, options)
    addEventListener('scroll', (event) => !isDragged.current && !isInside(event) && close(), options)
    addEventListener('resize', () => !isDragged.current && close(), options)
    // A chip that was dropped on another day is removed before its `dragend` event, so that event never comes.
    for (const end of ['drop', 'dragend']) addEventListener(end, () => isDragged.current && close(), options)
    return () => stop.abort()
  }, [])

  const width = Math.min(CARRIED_POPOVER_WIDTH, innerWidth - 2 * MARGIN)
  const top = anchor.bottom + 4
  return createPortal(
    <div
      ref={panel}
      id={CARRIED_POPOVER_ID}
      className={`${styles.popover} ${isHidden ? styles.dragged : ''}`}
      role="group"
      aria-label={label}
      data-floating
      data-rows
      style={{
        width,
        top,
        left: clampPlannerValue(anchor.left, MARGIN, innerWidth - width - MARGIN),
        maxHeight: Math.min(HIGHEST, innerHeight - top - 12),
      }}
      onDragStart={() => {
        isDragged.current = true
        // The browser first takes the picture that follows the pointer. Hiding the popover earlier would end the drag.
        requestAnimationFrame(() => setHidden(true))
      }}
    >
      {children}
    </div>,
    document.body,
  )
}
