import { Plus } from 'lucide-react'
import { useState, type KeyboardEvent } from 'react'
import { uiController } from '#core/workspace/index.ts'
import { tasksController, type TaskTelemetry } from '#core/tasks/index.ts'
import { TextField } from '#core/ui/index.ts'

interface AddTaskProps {
  placeholder: string
  telemetry: TaskTelemetry
  /** None: today's daily note. */
  notePath?: string
}

export function AddTask({ placeholder, telemetry, notePath }: AddTaskProps) {
  const [text, setText] = useState('')
  async function commit(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing || !text.trim()) return
    setText('')
    const result = await tasksController.create(text, telemetry, { notePath })
    if (result.success) return
    // What was typed is not lost with the note that could not take it.
    setText((newer) => newer || text)
    uiController.showToast(`Could not add the task: ${result.error}`, 'error')
  }
  return (
    <TextField
      className="add"
      icon={Plus}
      label={placeholder}
      placeholder={placeholder}
      value={text}
      dir="auto"
      data-task-input
      onChange={setText}
      onKeyDown={(event) => void commit(event)}
    />
  )
}
