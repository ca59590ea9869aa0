import { Ban, Calendar, Check, Trash2, X } from 'lucide-react'
import { createPortal } from 'react-dom'
import { Button, IconButton } from '#core/ui/index.ts'
import styles from './task-bulk-bar.module.css'

interface TaskBulkBarProps {
  count: number
  confirmDelete: boolean
  onClear(): void
  onDone(): void
  onToday(): void
  onCancelTasks(): void
  onDeleteRequest(): void
  onDeleteConfirm(): void
  onDeleteCancel(): void
}

/** What can be done with the selected tasks. Stands above everything, also above the dialog that the list is in. */
export function TaskBulkBar({ count, confirmDelete, ...on }: TaskBulkBarProps) {
  return createPortal(
    <div className={styles.place} data-floating>
      <div className={styles.bar} role="toolbar" aria-label="Selected tasks">
        <b>{count} selected</b>
        <i />
        {confirmDelete ? (
          <>
            <span role="alert">delete {count}?</span>
            <Button kind="plain" autoFocus onClick={on.onDeleteCancel}>
              cancel
            </Button>
            <Button kind="plain" className={styles.danger} icon={Trash2} onClick={on.onDeleteConfirm}>
              delete
            </Button>
          </>
        ) : (
          <>
            <Button kind="plain" icon={Check} onClick={on.onDone}>
              done
            </Button>
            <Button
              kind="plain"
              icon={Calendar}
              data-tip="Move to today"
              aria-label={`Move ${count} to today`}
              onClick={on.onToday}
            >
              today
            </Button>
            <Button
              kind="plain"
              icon={Ban}
              data-tip="Mark cancelled. The lines stay in their notes."
              aria-label={`Cancel ${count} tasks`}
              onClick={on.onCancelTasks}
            >
              cancel
            </Button>
            <Button kind="plain" className={styles.danger} icon={Trash2} onClick={on.onDeleteRequest}>
              delete
            </Button>
          </>
        )}
        <i />
        <IconButton icon={X} label="Clear selection" onClick={on.onClear} />
      </div>
    </div>,
    document.body,
  )
}
