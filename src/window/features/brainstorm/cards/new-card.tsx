import { useLayoutEffect, useRef } from 'react'
import type { BrainstormNode } from '#shared/brainstorm/index.ts'
import { isLeftForNow } from '#core/ui/index.ts'
import styles from './cards.module.css'

/** Gives the focus to the field in an element: an input method needs it before the first key. */
export function useFocusWhenNew(isNew: boolean) {
  const element = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const field = isNew && element.current?.querySelector<HTMLInputElement | HTMLTextAreaElement>('input, textarea')
    if (!field) return
    field.focus({ preventScroll: true })
    field.select()
  }, [isNew])
  return element
}

interface FrameNameProps {
  frame: BrainstormNode
  onChange(title: string): void
  onEnd(): void
  onLeave(): void
}

/** The name of a new frame. It lies above all cards, which may cover the frame itself, and lets presses through. */
export function FrameName({ frame, onChange, onEnd, onLeave }: FrameNameProps) {
  return (
    <div ref={useFocusWhenNew(true)} className={styles.name} style={{ left: frame.x, top: frame.y }}>
      <input
        aria-label="Frame name"
        dir="auto"
        spellCheck={false}
        value={frame.title ?? ''}
        onChange={(event) => onChange(event.target.value)}
        onBlur={(event) => isLeftForNow(event) || onLeave()}
        onKeyDown={(event) => {
          if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
          event.preventDefault()
          onEnd()
        }}
      />
    </div>
  )
}
