import { useEffect, useState } from 'react'
import { getRuntime } from '#core/context/runtime-context.ts'
import { notesController } from '#core/notes/index.ts'
import { createTaskRefresh } from '#core/tasks/refresh-note-tasks.ts'
import { getTasksPort, tasksStore } from '#core/tasks/index.ts'
import { appStore, uiStore } from '#core/workspace/index.ts'
import { Planner, type PlannerProps } from '../index.ts'

const { adapters } = getRuntime()
const refreshTasks = createTaskRefresh({
  db: adapters.db,
  store: tasksStore,
  getPort: () => ({ ...getTasksPort(), broadcastChanged: () => {}, broadcastRemoved: () => {} }),
  getSettings: () => ({}),
  vaultDir: () => null,
})

/** A planner in a window that knows the vault's notes and tasks. */
export default function PlannerOfVault({ width, height, ...props }: PlannerProps & { width: number; height?: number }) {
  const [isReady, setReady] = useState(false)
  const toast = uiStore((state) => state.toast)
  useEffect(() => {
    void (async () => {
      await notesController.refreshVault()
      for (const { path, isDirectory } of appStore.getState().notes) {
        if (isDirectory) continue
        await adapters.db.run('INSERT OR IGNORE INTO notes (path, title) VALUES (?, ?)', [path, path])
        await refreshTasks(path, (await notesController.read(path)) ?? '')
      }
      setReady(true)
    })()
  }, [])
  return (
    <main style={{ width, height, display: 'grid', padding: 20, background: 'var(--paper)', overflow: 'auto' }}>
      {isReady && <Planner {...props} />}
      {toast && <output>{toast.message}</output>}
    </main>
  )
}
