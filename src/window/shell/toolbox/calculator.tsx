import { useEffect, useEffectEvent, useReducer, useRef } from 'react'
import { takesText } from '#core/focus/key-defaults.ts'
import { openLayers } from '#core/ui/parts/open-layers.ts'
import { EMPTY_CALCULATOR, pressCalculator } from './calculate.ts'
import { FloatingTool } from './floating-tool.tsx'

const BUTTONS = ['AC', '+/-', '%', '/', '7', '8', '9', '*', '4', '5', '6', '-', '1', '2', '3', '+', '0', '.', '=']
const SIGNS: Record<string, string> = { '*': '×', '/': '÷', '-': '−' }
const NAMES: Record<string, string> = {
  AC: 'Clear',
  '+/-': 'Change sign',
  '*': 'Times',
  '/': 'Divided by',
  '-': 'Minus',
  '+': 'Plus',
  '=': 'Equals',
}
const KEYS = /^(?:[\d.,+\-*/=%]|Enter|Escape|Backspace)$/
/** Many keyboards have a comma on the key for the point. */
const BUTTON_OF: Record<string, string> = { Enter: '=', ',': '.' }

const kindOf = (button: string) => {
  if (/[\d.]/.test(button)) return ''
  return /^(?:AC|\+\/-|%)$/.test(button) ? 'quiet' : 'operator'
}

/** Takes the keys from the whole window, except those that are typed into a note or a field. */
export function Calculator({ onClose }: { onClose(): void }) {
  const [state, press] = useReducer(pressCalculator, EMPTY_CALCULATOR)
  const { display, stored, operator } = state
  const pad = useRef<HTMLDivElement>(null)
  const take = useEffectEvent((event: KeyboardEvent) => {
    if (event.target instanceof Element && (takesText(event.target) || event.target.closest('[role="menu"]'))) return
    // A question that lies above gets its answer.
    if (openLayers.length) return
    // Shortcuts keep their meaning.
    if (event.ctrlKey || event.metaKey || event.altKey || event.isComposing || !KEYS.test(event.key)) return
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Escape') onClose()
    else press(BUTTON_OF[event.key] ?? event.key)
  })
  useEffect(() => {
    pad.current?.focus({ preventScroll: true })
    // Listens in the capture phase, since Enter would press the button that has the focus.
    const onKeyDown = (event: KeyboardEvent) => take(event)
    addEventListener('keydown', onKeyDown, true)
    return () => removeEventListener('keydown', onKeyDown, true)
  }, [])
  return (
    <FloatingTool title="Calculator" closeLabel="Close calculator" onClose={onClose}>
      <div className="toolbox-calculator" dir="ltr" ref={pad} tabIndex={-1}>
        <small className="number">
          {stored !== null && operator ? `${stored} ${SIGNS[operator] ?? operator}` : '\u00a0'}
        </small>
        <output className="number" aria-live="polite">
          {display}
        </output>
        <div className="keys" data-repeats>
          {BUTTONS.map((button) => (
            <button
              key={button}
              type="button"
              className={kindOf(button)}
              aria-label={NAMES[button]}
              onClick={() => press(button)}
            >
              {SIGNS[button] ?? button}
            </button>
          ))}
        </div>
      </div>
    </FloatingTool>
  )
}
