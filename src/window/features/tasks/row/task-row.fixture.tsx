import { useEffect, useState } from 'react'
import { openTaskSource, tasksController, useTaskInfos } from '#core/tasks/index.ts'
import { buildQuickAddTaskLine, TaskDetail, TaskInput, TaskRow } from '../index.ts'

/** A plain list of the vault's tasks, with all that changes them. */
export default function Tasks({ beside = false }: { beside?: boolean }) {
  const { infos } = useTaskInfos()
  const [open, setOpen] = useState<string | null>(null)
  const [selected, setSelected] = useState<string | null>(null)
  useEffect(() => tasksController.onActionItemsChanged(() => void tasksController.loadAll()), [])
  const detail = infos.find(({ task }) => task.id === open)
  return (
    <main style={{ maxWidth: beside ? 260 : 824, margin: '16px auto' }}>
      <h1>Tasks</h1>
      <TaskInput
        variant="compact"
        placeholder="Add to today's note"
        showKeyHint
        onCommit={(fields) => tasksController.create(buildQuickAddTaskLine(fields))}
      />
      {infos.map((info) => (
        <TaskRow
          key={info.task.id}
          info={info}
          showNote
          showMetadata={!beside}
          focused={info.task.id === open}
          selected={info.task.id === selected}
          selectionActive={selected !== null}
          onActivate={() => setOpen(info.task.id)}
          onSelect={() => setSelected(info.task.id)}
        />
      ))}
      {open && <TaskDetail info={detail} onClose={() => setOpen(null)} onGoToSource={openTaskSource} />}
    </main>
  )
}
