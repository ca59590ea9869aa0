import { useEffect } from 'react'
import { notesController } from '#core/notes/index.ts'
import AskBrain from './ask-brain.tsx'

/** The page in a window that has listed its vault. */
export default function AskBrainInVault() {
  useEffect(() => void notesController.refreshVault(), [])
  return (
    <div style={{ display: 'flex', height: '100vh' }}>
      <AskBrain />
    </div>
  )
}
