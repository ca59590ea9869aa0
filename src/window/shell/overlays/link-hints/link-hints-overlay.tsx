import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { trackEvent } from '#core/telemetry/index.ts'
import { useSetting } from '#core/settings/index.ts'
import { makeLinkHints, typeLinkHint, type LinkHint } from './link-hints.ts'
import './link-hints.css'

const linkHintsTelemetry = {
  opened: (count: number) => trackEvent('link_hints_open', { count }),
  activated: () => trackEvent('link_hints_activate'),
}

interface ShownHints {
  hints: readonly LinkHint[]
  typed: string
}

const isToggle = ({ key, metaKey, ctrlKey, shiftKey, altKey }: KeyboardEvent) =>
  key === '.' && (metaKey || ctrlKey) && !shiftKey && !altKey

/** Keeps the key from all other listeners in the window. */
function take(event: KeyboardEvent) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

function useLinkHints(): ShownHints | null {
  const [shown, setShown] = useState<ShownHints | null>(null)

  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (isToggle(event)) {
        take(event)
        const hints = shown ? [] : makeLinkHints()
        setShown(hints.length ? { hints, typed: '' } : null)
        if (hints.length) void linkHintsTelemetry.opened(hints.length)
        return
      }
      if (!shown || event.metaKey || event.ctrlKey || event.altKey) return
      take(event)
      const labels = shown.hints.map(({ label }) => label)
      const typed = typeLinkHint(shown.typed, event.key, labels)
      const chosen = shown.hints.find(({ label }) => label === typed)
      setShown(typed === null || chosen ? null : { ...shown, typed })
      if (!chosen) return
      chosen.el.click()
      void linkHintsTelemetry.activated()
    }
    addEventListener('keydown', press, true)
    return () => removeEventListener('keydown', press, true)
  }, [shown])

  const isShown = shown !== null
  useEffect(() => {
    if (!isShown) return
    const measure = () =>
      setShown(
        (now) =>
          now && { ...now, hints: now.hints.map((hint) => ({ ...hint, rect: hint.el.getBoundingClientRect() })) },
      )
    addEventListener('scroll', measure, true)
    addEventListener('resize', measure)
    return () => {
      removeEventListener('scroll', measure, true)
      removeEventListener('resize', measure)
    }
  }, [isShown])

  return shown
}

function LinkHints() {
  const shown = useLinkHints()
  if (!shown) return null
  const { hints, typed } = shown
  return createPortal(
    <div className="link-hints" data-link-hints-overlay>
      {hints
        .filter(({ label }) => label.startsWith(typed))
        .map(({ label, rect }) => (
          <kbd key={label} style={{ left: Math.max(2, rect.left - 6), top: Math.max(2, rect.top - 6) }}>
            <span>{typed.toUpperCase()}</span>
            {label.slice(typed.length).toUpperCase()}
          </kbd>
        ))}
    </div>,
    document.body,
  )
}

/** Shows letters on every button and link of the window. Typing them clicks it, without a mouse. */
export function LinkHintsOverlay() {
  const [isOn] = useSetting('editor.linkHints')
  return isOn && <LinkHints />
}
