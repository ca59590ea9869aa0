import { useState } from 'react'

const ENDS = ['removed', 'disabled', 'hidden', 'inert', 'replaced', 'left'] as const

/** A text, and a field beside it that goes in different ways once the user presses Enter there. */
export default function FieldThatGoes() {
  const [isOpen, setOpen] = useState(false)
  const [end, setEnd] = useState<(typeof ENDS)[number] | null>(null)
  return (
    <>
      <textarea aria-label="Text" />
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      {isOpen && end !== 'removed' && end !== 'replaced' && (
        <div inert={end === 'inert'} hidden={end === 'hidden'}>
          {ENDS.map((way) => (
            <input
              key={way}
              aria-label={way}
              disabled={end === 'disabled'}
              onKeyDown={({ key, currentTarget }) => {
                if (key !== 'Enter') return
                if (way === 'left') currentTarget.blur()
                else setEnd(way)
              }}
            />
          ))}
        </div>
      )}
      {end === 'replaced' && <input aria-label="Next" autoFocus />}
    </>
  )
}
