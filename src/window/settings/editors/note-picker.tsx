import { FileText } from 'lucide-react'
import { useRef } from 'react'
import { appStore } from '#core/workspace/index.ts'
import type { PickerProps } from './font-picker.tsx'
import { findNotePaths, listNotePaths } from './find-note-paths.ts'
import { SearchPicker, type PickerChoice } from './search-picker.tsx'

const none = 'None (use default template)'

/** A Markdown note of the vault. The notes are put in order only once the list is open. */
export function NotePicker({ label, value, onChange }: PickerProps) {
  const known = useRef<{ notes: readonly object[]; paths: string[] }>(null)
  function allPaths(): string[] {
    const { notes, vaultPath } = appStore.getState()
    if (known.current?.notes !== notes) known.current = { notes, paths: listNotePaths(notes, vaultPath) }
    return known.current.paths
  }
  const find = (query: string): PickerChoice[] => [
    { value: '', label: none, quiet: true },
    ...findNotePaths(allPaths(), query).map((path) => ({ value: path, label: path, icon: FileText })),
  ]
  return (
    <SearchPicker
      label={label}
      value={value}
      shown={value || none}
      placeholder="Search notes..."
      find={find}
      note={(choices) => (choices.length > 1 ? undefined : 'No notes found')}
      onChoose={onChange}
    />
  )
}
