import { useEffect, useEffectEvent } from 'react'
import { signOf } from '#shared/shortcut-key.ts'
import { TaskDatePicker, type TaskDatePickerProps } from './task-date-picker.tsx'

export interface NoteDatePickerProps extends TaskDatePickerProps {
  /** Leads the cursor back into the note, where the key that was just pressed then writes. */
  onWrite(): void
}

/** The calendar of a date in a note. Whoever clicked there only to write on does so. */
export default function NoteDatePicker({ onWrite, ...picker }: NoteDatePickerProps) {
  const take = useEffectEvent((event: KeyboardEvent) => {
    if (signOf(event) === null) return
    event.stopPropagation()
    onWrite()
    picker.onClose()
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => take(event)
    addEventListener('keydown', listen, true)
    return () => removeEventListener('keydown', listen, true)
  }, [])
  return <TaskDatePicker {...picker} />
}
