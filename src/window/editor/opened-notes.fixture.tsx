import { useLayoutEffect } from 'react'
import { writeIn } from '#core/notes/index.ts'
import { fileViews } from '#core/registry/views.ts'
import { appStore } from '#core/workspace/index.ts'
import Editor from './note-screen.ts'

fileViews.add({ id: 'note', opens: () => true, load: () => import('./note-screen.ts') })

interface OpenedNotesProps {
  notes: string[]
  /** Whether the last one was opened to write in it. */
  writes?: boolean
}

/** A pane in which these notes of the vault were opened one after the other. */
export default function OpenedNotes({ notes, writes }: OpenedNotesProps) {
  useLayoutEffect(() => {
    const { vaultPath, openNote } = appStore.getState()
    for (const note of notes) openNote(`${vaultPath}/${note}`)
    if (writes) writeIn(`${vaultPath}/${notes.at(-1)}`)
  }, [notes, writes])
  return (
    <main style={{ display: 'flex', height: '100vh' }}>
      <Editor />
    </main>
  )
}
