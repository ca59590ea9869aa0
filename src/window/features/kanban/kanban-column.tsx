import { Plus } from 'lucide-react'
import { useState } from 'react'
import type { KanbanTask } from '#core/kanban/index.ts'
import { Button, IconButton, NameField, TextArea } from '#core/ui/index.ts'
import { Lane, LANE_TINTS } from './card-board.tsx'
import { KanbanCard } from './kanban-card.tsx'
import styles from './kanban.module.css'

export interface KanbanColumnProps {
  id: string
  columnIndex: number
  label: string
  tasks: readonly KanbanTask[]
  onLabelChange(label: string): void
  /** Answers whether the task is on the board. */
  onAddTask(text: string): Promise<boolean>
  onUpdateTaskText(id: string, text: string): void
  onDeleteTask(id: string): void
  onMoveTask(id: string, direction: 'left' | 'right'): void
}

function Composer({ onAdd, onClose }: { onAdd(text: string): Promise<boolean>; onClose(): void }) {
  const [text, setText] = useState('')
  async function add() {
    if (!text.trim()) return
    setText('')
    // What could not be added comes back, above what was typed meanwhile.
    if (!(await onAdd(text))) setText((typed) => (typed ? `${text}\n${typed}` : text))
  }
  return (
    <div className={styles.composer}>
      <TextArea
        autoFocus
        rows={2}
        label="New task"
        placeholder="What needs to be done?"
        value={text}
        onChange={setText}
        onKeyDown={(event) => {
          if (event.key === 'Escape') onClose()
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
          event.preventDefault()
          void add()
        }}
      />
      <footer>
        <Button kind="plain" onClick={onClose}>
          Cancel
        </Button>
        <Button kind="main" disabled={!text.trim()} onClick={() => void add()}>
          Add
        </Button>
      </footer>
    </div>
  )
}

export function KanbanColumn({ id, columnIndex, label, tasks, ...actions }: KanbanColumnProps) {
  const [isNaming, setNaming] = useState(false)
  const [isAdding, setAdding] = useState(false)
  const title = isNaming ? (
    <NameField
      name={label}
      onDone={(name) => {
        setNaming(false)
        if (name?.trim()) actions.onLabelChange(name.trim())
      }}
    />
  ) : (
    <button type="button" className="cut" title="Click to rename" onClick={() => setNaming(true)}>
      {label}
    </button>
  )
  return (
    <Lane
      id={id}
      title={title}
      tint={LANE_TINTS[columnIndex]}
      count={tasks.length}
      tools={<IconButton icon={Plus} label="Add task" onClick={() => setAdding(true)} />}
      footer={isAdding && <Composer onAdd={actions.onAddTask} onClose={() => setAdding(false)} />}
    >
      {tasks.map((task, index) => (
        <KanbanCard
          key={task.id}
          task={task}
          place={{ column: id, index }}
          canMoveLeft={columnIndex > 0}
          canMoveRight={columnIndex < 2}
          onUpdateText={(text) => actions.onUpdateTaskText(task.id, text)}
          onDelete={() => actions.onDeleteTask(task.id)}
          onMove={(direction) => actions.onMoveTask(task.id, direction)}
        />
      ))}
    </Lane>
  )
}
