import { useCallback, useEffect, useRef, useState, type ReactNode } from 'react'
import styles from './auto-hide-reveal.module.css'

interface AutoHideRevealProps {
  notePath: string
  /** Shows the content again when it changes. */
  revealSignal?: number
  /** Keeps the content visible. */
  persistent?: boolean
  children: ReactNode
}

const SHOWN_MS = 2000
const LOW_PANE_PX = 600

/** Marks a low pane. A container query for the height would make each typed letter lay out the whole screen. */
function markLowPane(footer: HTMLElement) {
  const pane = footer.closest('.editor-screen')
  if (!pane) return
  const sizes = new ResizeObserver(([entry]) => {
    footer.toggleAttribute('data-low-pane', entry!.contentRect.height < LOW_PANE_PX)
  })
  sizes.observe(pane)
  return () => sizes.disconnect()
}

/** Fades out its content until the pointer or the focus is over it. */
export function AutoHideReveal({ notePath, revealSignal = 0, persistent = false, children }: AutoHideRevealProps) {
  const occasion = `${revealSignal} ${notePath}`
  /** The note and signal for which the content was last shown before it faded. */
  const [fadedAfter, setFadedAfter] = useState<string | null>(null)
  const timer = useRef(0)

  function show() {
    clearTimeout(timer.current)
    setFadedAfter(null)
  }
  const hideSoon = useCallback(() => {
    clearTimeout(timer.current)
    timer.current = window.setTimeout(() => setFadedAfter(occasion), SHOWN_MS)
  }, [occasion])
  useEffect(() => {
    hideSoon()
    return () => clearTimeout(timer.current)
  }, [hideSoon])

  const isHidden = fadedAfter === occasion
  return (
    <footer
      ref={markLowPane}
      className={`${styles.reveal} ${persistent ? '' : styles.fading} ${isHidden && !persistent ? styles.hidden : ''}`}
      aria-label="Tags and files of this note"
      onPointerEnter={show}
      onPointerLeave={hideSoon}
      onDragOver={show}
      onDragLeave={hideSoon}
      onFocus={show}
      onBlur={hideSoon}
    >
      <div className={styles.content}>{children}</div>
    </footer>
  )
}
