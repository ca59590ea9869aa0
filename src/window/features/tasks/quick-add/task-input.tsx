import type { QuickAddFields } from './parse-quick-add.ts'

export interface TaskInputProps {
  variant?: 'default' | 'compact'
  placeholder?: string
  autoFocus?: boolean
  /** Replaces the text whenever it changes. */
  initialValue?: string
  /** Shows the key "n" while the field has no focus. */
  showKeyHint?: boolean
  /** `tasksController.create` in most places. When it fails, the field shows the error and has its text back. */
  onCommit(fields: QuickAddFields): Promise<{ success: boolean; error?: string }>
}

export function TaskInput({ placeholder }: TaskInputProps) {
  return <input data-task-input placeholder={placeholder} />
}
