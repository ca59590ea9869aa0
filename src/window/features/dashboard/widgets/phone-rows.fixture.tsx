import { noteRecords } from '#core/note-files/index.ts'
import { appStore } from '#core/workspace/index.ts'
import RecentActivity from './recent-activity.tsx'

window.phoneRuntime = { isNative: () => true, platformName: () => 'android', plugins: {} }

/** The recent notes as a phone shows them, the first one on top. */
export default function RecentOnPhone({ paths }: { paths: string[] }) {
  if (!appStore.getState().notes.length) {
    const notes = paths.map((path, age) => noteRecords.fromPath(path, '', new Date(2026, 5, 20 - age)))
    appStore.setState({ notes })
  }
  return <RecentActivity />
}
