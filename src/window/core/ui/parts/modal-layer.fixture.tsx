import { useState } from 'react'
import { Dialog } from './dialog.tsx'

/** A dialog over a button that fills the window. */
export default function DialogOverButton() {
  const [isOpen, setOpen] = useState(true)
  const [presses, setPresses] = useState(0)
  const [isBusy, setBusy] = useState(false)
  const close = () => setOpen(false)
  return (
    <>
      <button type="button" style={{ position: 'fixed', inset: 0 }} onClick={() => setPresses(presses + 1)}>
        {presses} presses
      </button>
      {isOpen && (
        <Dialog title="Question" onClose={close}>
          <button type="button" onClick={close}>
            Yes
          </button>
          <button type="button" disabled={isBusy} onClick={() => setBusy(true)}>
            Try
          </button>
        </Dialog>
      )}
    </>
  )
}
