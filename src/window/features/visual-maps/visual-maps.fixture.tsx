import { useState } from 'react'
import { notesController } from '#core/notes/index.ts'
import { useActivePath } from '#core/workspace/index.ts'
import VisualMaps from './visual-maps.tsx'

/** The maps of the vault, once the test has filled its index, and the note that they open. */
export default function MapsOfVault() {
  const [isShown, setShown] = useState(false)
  const opened = useActivePath()
  const show = () => void notesController.refreshVault().then(() => setShown(true))
  return (
    <main style={{ display: 'flex', height: 700, background: 'var(--paper)' }}>
      {isShown && <VisualMaps />}
      <button type="button" onClick={show}>
        {isShown ? 'Read again' : 'Show'}
      </button>
      {opened && <output>Open: {opened}</output>}
    </main>
  )
}
