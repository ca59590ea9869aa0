import { noteRecords } from '#core/note-files/index.ts'
import { appStore, uiStore } from '#core/workspace/index.ts'
import BrainstormLens from './brainstorm-lens.tsx'

/** The lens over a vault with the given files, the path that it has opened, and the window's message. */
export default function ListedBoards({ paths }: { paths: string[] }) {
  const opened = appStore((state) => state.tabs.at(-1)?.path)
  const message = uiStore((state) => state.toast?.message)
  if (!appStore.getState().notes.length) {
    const records = paths.map((path, age) => ({
      ...noteRecords.fromPath(path, '', new Date(2026, 5, 20 - age)),
      quick_capture: path.includes('/Inbox/'),
    }))
    appStore.setState({ notes: records })
  }
  return (
    <main>
      <BrainstormLens />
      <output>{opened}</output>
      <output>{message}</output>
    </main>
  )
}
