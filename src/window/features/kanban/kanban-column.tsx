import { Plus } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { KanbanTask } from '#core/kanban/index.ts'
import { Button, IconButton, NameField, TextArea } from '#core/ui/index.ts'
import { KanbanCard } from './kanban-card.tsx'
import { Lane, LANE_TINTS } from './lane.tsx'
import styles from './kanban.module.css'

export interface KanbanColumnProps {
  id: string
  columnIndex: number
  label: string
  tasks: readonly KanbanTask[]
  onLabelChange(label: string): void
  /** Returns whether the task is on the board. */
  onAddTask(text: string): Promise<boolean>
  onUpdateTaskText(id: string, text: string): void
  onDeleteTask(id: string): void
  onMoveTask(id: string, direction: 'left' | 'right'): void
}

interface ComposerProps {
  isOpen: boolean
  onOpen(isOpen: boolean): void
  onAdd(text: string): Promise<boolean>
}

/** Also there while it is closed: what could not be added comes back. */
function Composer({ isOpen, onOpen, onAdd }: ComposerProps) {
  const [text, setText] = useState('')
  async function add() {
    if (!text.trim()) return
    setText('')
    if (await onAdd(text)) return
    setText((typed) => (typed ? `${text}\n${typed}` : text))
    onOpen(true)
  }
  function close() {
    setText('')
    onOpen(false)
  }
  // What was typed when the board is left becomes a card, too.
  const leave = useEffectEvent(add)
  useEffect(() => () => void leave(), [])
  if (!isOpen) return null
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
          if (event.key === 'Escape') close()
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
          event.preventDefault()
          void add()
        }}
      />
      <footer>
        <Button kind="plain" onClick={close}>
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
      tools={<IconButton icon={Plus} label="Add task" onClick={() => setAdding(true)} />}
      isInUse={isAdding}
      footer={<Composer isOpen={isAdding} onOpen={setAdding} onAdd={actions.onAddTask} />}
      cards={tasks.map((task) => (
        <KanbanCard
          key={task.id}
          task={task}
          canMoveLeft={columnIndex > 0}
          canMoveRight={columnIndex < 2}
          onUpdateText={(text) => actions.onUpdateTaskText(task.id, text)}
          onDelete={() => actions.onDeleteTask(task.id)}
          onMove={(direction) => actions.onMoveTask(task.id, direction)}
        />
      ))}
    />
  )
}
