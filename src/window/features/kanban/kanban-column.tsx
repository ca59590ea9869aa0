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

interface ComposerProps {
  text: string
  onChange(text: string): void
  onAdd(): void
  onClose(): void
}

function Composer({ text, onChange, onAdd, onClose }: ComposerProps) {
  return (
    <div className={styles.composer}>
      <TextArea
        autoFocus
        rows={2}
        label="New task"
        placeholder="What needs to be done?"
        value={text}
        onChange={onChange}
        onKeyDown={(event) => {
          if (event.key === 'Escape') onClose()
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
          event.preventDefault()
          onAdd()
        }}
      />
      <footer>
        <Button kind="plain" onClick={onClose}>
          Cancel
        </Button>
        <Button kind="main" disabled={!text.trim()} onClick={onAdd}>
          Add
        </Button>
      </footer>
    </div>
  )
}

export function KanbanColumn({ id, columnIndex, label, tasks, ...actions }: KanbanColumnProps) {
  const [isNaming, setNaming] = useState(false)
  /** What is being written in the composer; null while it is closed. */
  const [draft, setDraft] = useState<string | null>(null)

  async function add() {
    if (!draft?.trim()) return
    setDraft('')
    // What could not be added comes back, above what was typed meanwhile.
    if (!(await actions.onAddTask(draft))) setDraft((typed) => (typed ? `${draft}\n${typed}` : draft))
  }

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
      tools={<IconButton icon={Plus} label="Add task" onClick={() => setDraft((typed) => typed ?? '')} />}
      footer={
        draft !== null && (
          <Composer text={draft} onChange={setDraft} onAdd={() => void add()} onClose={() => setDraft(null)} />
        )
      }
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
