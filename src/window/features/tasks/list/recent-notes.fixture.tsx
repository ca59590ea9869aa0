import { useEffect } from 'react'
import { noteRecords } from '#core/note-files/index.ts'
import { appStore } from '#core/workspace/index.ts'
import TaskIndex from '../index-page/task-index.tsx'

/** The page of all tasks among notes, of which the first was changed last. A note that is written counts as changed now. */
export default function TasksOfRecentNotes({ paths }: { paths: string[] }) {
  useEffect(() => {
    const show = (order: readonly string[]) =>
      appStore.setState({
        notes: order.map((path, age) => noteRecords.fromPath(path, '', new Date(Date.now() - age * 1000))),
      })
    show(paths)
    return window.appBridge!.onNoteWritten(({ path }) => show([path, ...paths.filter((other) => other !== path)]))
  }, [paths])
  return <TaskIndex />
}
