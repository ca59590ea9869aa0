import { X } from 'lucide-react'
import { useRef, useState, type PointerEvent, type ReactNode } from 'react'
import { IconButton } from '#core/ui/index.ts'
import { followPointer } from '#core/ui/parts/follow-pointer.ts'

interface FloatingToolProps {
  title: string
  closeLabel: string
  onClose(): void
  children: ReactNode
}

const within = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value))

/** A small window over the workspace. The user drags it by its title bar, but never out of view. */
export function FloatingTool({ title, closeLabel, onClose, children }: FloatingToolProps) {
  const panel = useRef<HTMLDivElement>(null)
  const [offset, setOffset] = useState({ x: 0, y: 0 })
  function pull(event: PointerEvent<HTMLElement>) {
    const box = panel.current?.getBoundingClientRect()
    if (!box || (event.target as Element).closest('button')) return
    const { clientX, clientY } = event
    followPointer(event, (move) =>
      setOffset({
        x: offset.x + within(move.clientX - clientX, -box.left, innerWidth - box.right),
        y: offset.y + within(move.clientY - clientY, -box.top, innerHeight - box.bottom),
      }),
    )
  }
  return (
    <div
      className="floating-tool"
      role="dialog"
      aria-label={title}
      ref={panel}
      style={{ translate: `${offset.x}px ${offset.y}px` }}
      data-toolbox-panel
    >
      <header onPointerDown={pull}>
        <b>{title}</b>
        <IconButton small icon={X} label={closeLabel} onClick={onClose} />
      </header>
      {children}
    </div>
  )
}
