import { Ban, Calendar, Check, Trash2 } from 'lucide-react'
import { BulkBar, Button } from '#core/ui/index.ts'

interface TaskBulkBarProps {
  count: number
  confirmDelete: boolean
  /** A change is still running. Until it is done, the buttons are disabled. */
  isChanging: boolean
  onClear(): void
  onDone(): void
  onToday(): void
  onCancelTasks(): void
  onDeleteRequest(): void
  onDeleteConfirm(): void
  onDeleteCancel(): void
}

/** What can be done with the selected tasks. */
export const TaskBulkBar = ({ count, confirmDelete, isChanging, ...on }: TaskBulkBarProps) => (
  <BulkBar label="Selected tasks" count={count} isBusy={isChanging} onClear={on.onClear}>
    {confirmDelete ? (
      <>
        <span role="alert">delete {count}?</span>
        <Button kind="plain" autoFocus onClick={on.onDeleteCancel}>
          cancel
        </Button>
        <Button kind="plain" className="deletes" icon={Trash2} onClick={on.onDeleteConfirm}>
          delete
        </Button>
      </>
    ) : (
      <>
        <Button kind="plain" icon={Check} disabled={isChanging} onClick={on.onDone}>
          done
        </Button>
        <Button
          kind="plain"
          icon={Calendar}
          disabled={isChanging}
          data-tip="Move to today"
          aria-label={`Move ${count} to today`}
          onClick={on.onToday}
        >
          today
        </Button>
        <Button
          kind="plain"
          icon={Ban}
          disabled={isChanging}
          data-tip="The lines stay in their notes."
          onClick={on.onCancelTasks}
        >
          mark cancelled
        </Button>
        <Button kind="plain" className="deletes" icon={Trash2} disabled={isChanging} onClick={on.onDeleteRequest}>
          delete
        </Button>
      </>
    )}
  </BulkBar>
)
