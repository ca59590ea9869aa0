import { useEffect } from 'react'
import { notesController } from '#core/notes/index.ts'
import { appStore, uiStore } from '#core/workspace/index.ts'
import AskBrain from './ask-brain.tsx'

/** The page in a window that has listed its vault and knows another one, with the window's message. */
export default function AskBrainInVault() {
  const message = uiStore((state) => state.toast?.message)
  useEffect(() => {
    appStore.setState({ recentVaults: ['/vault', '/home/private'] })
    void notesController.refreshVault()
  }, [])
  return (
    <div style={{ display: 'flex', height: '100vh' }}>
      <AskBrain />
      <output>{message}</output>
    </div>
  )
}
