import { useLayoutEffect } from 'react'
import { appStore } from '#core/workspace/index.ts'
import Editor from './note-screen.ts'

/** One pane that has opened these notes of the vault, one after the other. */
export default function OpenedNotes({ notes }: { notes: string[] }) {
  useLayoutEffect(() => {
    const { vaultPath, openNote } = appStore.getState()
    for (const note of notes) openNote(`${vaultPath}/${note}`)
  }, [notes])
  return (
    <main style={{ display: 'flex', height: '100vh' }}>
      <Editor />
    </main>
  )
}
