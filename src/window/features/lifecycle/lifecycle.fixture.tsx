import { useEffect, useState } from 'react'
import { notesController } from '#core/notes/index.ts'
import { navigationController } from '#core/workspace/index.ts'
import LifecycleView from './lifecycle-view.tsx'

/** The notes in work. */
export default function ActiveNotes() {
  const [isShown, setShown] = useState(false)
  useEffect(() => {
    navigationController.setCurrentView('lifecycle:active')
    void notesController.refreshVault().then(() => setShown(true))
  }, [])
  return <main style={{ display: 'flex', flexDirection: 'column', height: 700 }}>{isShown && <LifecycleView />}</main>
}
