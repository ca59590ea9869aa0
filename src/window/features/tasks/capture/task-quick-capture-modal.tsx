import { X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { tasksController, useOpenTaskInfos } from '#core/tasks/index.ts'
import { IconButton, Modal } from '#core/ui/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { TaskList } from '../list/task-list.tsx'
import { addTypedTask } from '../quick-add/add-typed-task.ts'
import { TaskInput } from '../quick-add/task-input.tsx'
import { unsavedTasks } from '../quick-add/unsaved-tasks.ts'
import type { TypedTask } from '../quick-add/use-task-draft.ts'
import {
  CAPTURE_EMPTY_TEXTS,
  CaptureKeys,
  TaskCaptureHeader,
  TaskViewTabs,
  type CaptureView,
} from './capture-parts.tsx'
import styles from './capture.module.css'

const LONGEST_TEXT = 1000

interface TaskQuickCaptureModalProps {
  /** The text of the new task. Its line breaks become blanks. */
  initialText?: string
  captureSource?: string
  onClose(): void
}

/** A task from anywhere in the window, and at once what else is on. */
export default function TaskQuickCaptureModal(props: TaskQuickCaptureModalProps) {
  const { initialText = '', captureSource = 'task_quick_capture_modal', onClose } = props
  const [initialValue] = useState(() => initialText.replace(/\s+/g, ' ').trim().slice(0, LONGEST_TEXT))
  const [tab, setTab] = useState<CaptureView>('today')
  const [hasCaptured, setCaptured] = useState(false)
  const { isLoading } = useOpenTaskInfos(tab === 'done')
  useEffect(() => tasksController.quickCaptureOpened(), [])

  async function capture(task: TypedTask) {
    const result = await addTypedTask(task, captureSource)
    if (result.success) {
      setCaptured(true)
      setTab(task.due && task.due > todayDateString() ? 'upcoming' : 'today')
    }
    return result
  }

  return (
    // After the first task, a click beside the card no longer closes it, since more tasks may follow.
    <Modal
      givesWay
      label="Task quick capture"
      className={`capture-card ${styles.modal}`}
      blockOutsideClick={hasCaptured}
      onClose={onClose}
    >
      <TaskCaptureHeader>
        <IconButton icon={X} label="Close" onClick={onClose} />
      </TaskCaptureHeader>
      <TaskInput
        autoFocus
        initialValue={initialValue}
        placeholder="what needs doing?"
        isInCard
        // Text that was sent here still stands where it came from.
        unsaved={initialText ? undefined : unsavedTasks.dialog}
        onCommit={capture}
      />
      <TaskViewTabs tab={tab} onChange={setTab} />
      <div className={styles.list}>
        <TaskList view={tab} density="rail" empty={<p>{isLoading ? 'Loading…' : CAPTURE_EMPTY_TEXTS[tab]}</p>} />
      </div>
      <CaptureKeys />
    </Modal>
  )
}
