import { useEffectEvent, useLayoutEffect, useRef, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { goRound } from './modal-layer.tsx'
import { place } from './place.ts'
import './popover.css'

export interface PopoverProps {
  /** What opened it; it stands below, and the focus returns there. */
  opener: HTMLElement
  label: string
  /** Ends where the opener ends, for what stands at the far side of its place. */
  atEnd?: boolean
  onClose(): void
  children: ReactNode
}

/** A small place to work in, beside what it belongs to. Escape and a click elsewhere close it. */
export function Popover({ opener, label, atEnd, onClose, children }: PopoverProps) {
  const panel = useRef<HTMLDivElement>(null)
  const close = useEffectEvent(onClose)
  useLayoutEffect(() => {
    const part = panel.current
    if (!part) return
    place(part, opener.getBoundingClientRect(), atEnd ? 'below-end' : 'below')
    ;(part.querySelector<HTMLElement>('input, select, textarea, button') ?? part).focus()
    const leave = (event: PointerEvent) => {
      const target = event.target as Node
      if (!part.contains(target) && !opener.contains(target)) close()
    }
    addEventListener('pointerdown', leave, true)
    return () => {
      removeEventListener('pointerdown', leave, true)
      if (part.contains(document.activeElement) || document.activeElement === document.body) opener.focus()
    }
  }, [opener, atEnd])
  return createPortal(
    <div
      className="popover"
      role="dialog"
      aria-label={label}
      tabIndex={-1}
      ref={panel}
      data-floating
      onKeyDown={(event) => {
        if (event.key === 'Tab') goRound(event)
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
