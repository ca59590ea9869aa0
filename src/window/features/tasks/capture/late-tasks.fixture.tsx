import { useEffect, useState } from 'react'
import { getRuntime } from '#core/context/runtime-context.ts'
import { dateFromToday } from '#shared/paths/index.ts'
import RightBarTasks from '../list/right-bar-tasks.tsx'
import TaskQuickCaptureModal from './task-quick-capture-modal.tsx'

const { db } = getRuntime().adapters

async function indexTasks(count: number) {
  const [due, now] = [dateFromToday(-1), new Date().toISOString()]
  await db.run("INSERT INTO notes (path, title) VALUES ('/vault/Plan.md', 'Plan')")
  for (let line = 1; line <= count; line++)
    await db.run(
      `INSERT INTO action_items (id, note_path, content_hash, line_number, text, due_date, created_at, updated_at)
        VALUES (?, '/vault/Plan.md', ?, ?, ?, ?, ?, ?)`,
      [`t${line}`, `${line}`, line, `Task ${line} 📅 ${due}`, due, now, now],
    )
}

/** A window that has loaded no tasks, as in a vault with very many, and then shows some. */
export default function LateTasks({ count, place }: { count: number; place: 'modal' | 'right-bar' }) {
  const [isReady, setReady] = useState(false)
  const [isOpen, setOpen] = useState(true)
  useEffect(() => void indexTasks(count).then(() => setReady(true)), [count])
  if (!isReady) return null
  if (!isOpen) return <button onClick={() => setOpen(true)}>Open again</button>
  return place === 'modal' ? <TaskQuickCaptureModal onClose={() => setOpen(false)} /> : <RightBarTasks path={null} />
}
