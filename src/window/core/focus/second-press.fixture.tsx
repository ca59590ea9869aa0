import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { holdKeysWhile } from './typed-ahead.ts'

function Counted({ label, repeats }: { label: string; repeats?: true }) {
  const [presses, setPresses] = useState(0)
  return (
    <button type="button" data-repeats={repeats} onClick={() => setPresses(presses + 1)}>
      {label} {presses}
    </button>
  )
}

/** Stays until the user presses something. */
function Note({ onClose }: { onClose(): void }) {
  useEffect(() => {
    addEventListener('mousedown', onClose, true)
    return () => removeEventListener('mousedown', onClose, true)
  })
  return <p>Note</p>
}

const wait = () => new Promise((resolve) => setTimeout(resolve, 300))

/** A list whose next row takes the place of a removed one, buttons, texts, and one that replaces its button. */
export default function Presses() {
  const [rows, setRows] = useState(['a', 'b', 'c'])
  const [isOpen, setOpen] = useState(false)
  const text = useRef<HTMLTextAreaElement>(null)
  function remove(row: string, { parentElement }: HTMLElement) {
    const next = parentElement!.nextElementSibling?.querySelector('button')
    flushSync(() => setRows(rows.filter((other) => other !== row)))
    next?.focus()
  }
  return (
    <>
      <Counted label="Create" />
      <Counted label="Next" repeats />
      <button type="button" onClick={() => text.current!.focus()}>
        Write
      </button>
      <button type="button" onClick={() => holdKeysWhile(wait().then(() => text.current!.focus()))}>
        Write later
      </button>
      <textarea aria-label="Text" ref={text} />
      <ul aria-label="Rows">
        {rows.map((row) => (
          <li key={row}>
            <button type="button" onClick={(event) => remove(row, event.currentTarget)}>
              Remove {row}
            </button>
          </li>
        ))}
      </ul>
      {isOpen ? (
        <Note onClose={() => setOpen(false)} />
      ) : (
        <button type="button" style={{ display: 'block' }} onClick={() => setOpen(true)}>
          Open
        </button>
      )}
      <p>Word</p>
    </>
  )
}
