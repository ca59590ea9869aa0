import { noteRecords } from '#core/note-files/index.ts'
import { appStore, uiStore } from '#core/workspace/index.ts'
import CollectionsLens from './collections-lens.tsx'

/** The lens over a vault with the given notes, and the window's message. */
export default function ListedCollections({ paths }: { paths: string[] }) {
  const message = uiStore((state) => state.toast?.message)
  if (!appStore.getState().notes.length)
    appStore.setState({ notes: paths.map((path) => noteRecords.fromPath(path, '', new Date(2026, 5, 20))) })
  return (
    <main style={{ container: 'dashboard / inline-size' }}>
      <CollectionsLens />
      <output>{message}</output>
    </main>
  )
}
