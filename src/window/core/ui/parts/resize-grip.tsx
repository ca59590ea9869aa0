import type { KeyboardEvent, PointerEvent } from 'react'
import { followPointer } from './follow-pointer.ts'

const STEP = 16

interface ResizeGripProps {
  className: string
  label: string
  /** On which side of the grip the resized area is. */
  area: 'before' | 'after' | 'above'
  size: number
  min: number
  max: number
  /** Returns the current size, if it can differ from the stored one. */
  measure?(grip: HTMLElement): number
  onResize(size: number): void
  /** On a double click. */
  onReset?(): void
}

/** Resizes an area with the pointer or the arrow keys. */
export function ResizeGrip({ className, label, area, size, min, max, measure, onResize, onReset }: ResizeGripProps) {
  const isAbove = area === 'above'
  const direction = () => {
    const forward = area === 'after' ? -1 : 1
    return !isAbove && document.documentElement.dir === 'rtl' ? -forward : forward
  }
  const place = (event: { clientX: number; clientY: number }) => (isAbove ? event.clientY : event.clientX)

  function pull(event: PointerEvent<HTMLElement>) {
    const from = measure?.(event.currentTarget) ?? size
    const start = place(event)
    followPointer(event, (moved) => onResize(Math.round(from + (place(moved) - start) * direction())))
  }
  function press(event: KeyboardEvent<HTMLElement>) {
    const [less, more] = isAbove ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight']
    if (event.key !== less && event.key !== more) return
    const step = event.key === more ? STEP : -STEP
    onResize((measure?.(event.currentTarget) ?? size) + step * direction())
  }
  return (
    <div
      className={className}
      role="separator"
      aria-orientation={isAbove ? 'horizontal' : 'vertical'}
      aria-label={label}
      aria-valuenow={size}
      aria-valuemin={min}
      aria-valuemax={max}
      tabIndex={0}
      onPointerDown={pull}
      onDoubleClick={onReset}
      onKeyDown={press}
    />
  )
}
