import { useEffectEvent, useLayoutEffect, useRef, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { cycleFocus } from './modal-layer.tsx'
import { place } from './place.ts'
import './popover.css'
import { focusReturner, placeBehind } from '../../focus/focus-trail.ts'

export interface PopoverProps {
  /** The element that opened it. The popover is placed below it. */
  opener: HTMLElement
  label: string
  /** Aligns the ends of popover and anchor instead of their starts. */
  atEnd?: boolean
  centered?: boolean
  className?: string
  onClose(): void
  children: ReactNode
}

/** A small panel with controls. Escape and a click outside close it. */
export function Popover(props: PopoverProps) {
  const { opener, label, atEnd, centered, className = '', onClose, children } = props
  const panel = useRef<HTMLDivElement>(null)
  const close = useEffectEvent(onClose)
  useLayoutEffect(() => {
    const part = panel.current
    if (!part) return
    const { activeElement } = document
    const returnFocus = focusReturner(
      placeBehind(activeElement === document.body ? opener : (activeElement as HTMLElement)),
    )
    const side = centered ? 'middle' : atEnd ? 'below-end' : 'below'
    const settle = () => place(part, opener.getBoundingClientRect(), side)
    settle()
    const sizes = new ResizeObserver(settle)
    for (const element of [part, document.documentElement]) sizes.observe(element)
    const first = part.querySelector('[data-first]') ?? part.querySelector('input, select, textarea, button')
    ;((first as HTMLElement | null) ?? part).focus()
    const leave = (event: PointerEvent) => {
      const target = event.target as Node
      if (!part.contains(target) && !opener.contains(target)) close()
    }
    addEventListener('pointerdown', leave, true)
    return () => {
      sizes.disconnect()
      removeEventListener('pointerdown', leave, true)
      if (part.contains(document.activeElement) || document.activeElement === document.body) returnFocus()
    }
  }, [opener, atEnd, centered])
  return createPortal(
    <div
      // A menu stays open as long as a popover of one of its entries is used.
      className={`popover ${opener.closest('.menu.floating') ? 'of-menu' : ''} ${className}`}
      role="dialog"
      aria-label={label}
      tabIndex={-1}
      ref={panel}
      data-floating
      // What happens in it is no event of the component that renders it.
      onClick={(event) => event.stopPropagation()}
      onContextMenu={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        if (event.key === 'Tab') cycleFocus(event)
        if (event.key !== 'Escape') return
        event.stopPropagation()
        onClose()
      }}
    >
      {children}
    </div>,
    document.body,
  )
}
