import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { startFocusTrail } from './focus-trail.ts'
import { holdKeysFor } from './typed-ahead.ts'

/** Texts, and a shortcut that opens a field, once an event with the outcome arrives. Enter closes the field. */
export default function LateField() {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => startFocusTrail(() => null), [])
  const open = () =>
    new Promise<boolean>((resolve, reject) =>
      addEventListener(
        'outcome',
        (event) => {
          const { detail } = event as CustomEvent<'opened' | 'refused' | 'failed'>
          flushSync(() => setOpen(detail === 'opened'))
          if (detail === 'failed') reject(new Error(detail))
          else resolve(detail === 'opened')
        },
        { once: true },
      ),
    )
  return (
    <>
      <textarea aria-label="Text" onKeyDown={({ key }) => key === 'F2' && holdKeysFor(open())} />
      <textarea aria-label="Other text" />
      {isOpen && <input aria-label="Field" autoFocus onKeyDown={({ key }) => key === 'Enter' && setOpen(false)} />}
    </>
  )
}
