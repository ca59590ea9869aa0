import { FileText } from 'lucide-react'
import { appStore } from '#core/stores/index.ts'
import type { PickerProps } from './font-picker.tsx'
import { SearchPicker, type PickerChoice } from './search-picker.tsx'

const mostChoices = 50
const none = 'None (use default template)'

/** The first notes, by their path in the vault, that hold the text. */
export function findNotePaths(notes: readonly { path: string }[], vaultPath: string | null, query: string): string[] {
  const inVault = vaultPath ? `${vaultPath}/` : ''
  return notes
    .filter(({ path }) => path.endsWith('.md'))
    .map(({ path }) => (inVault && path.startsWith(inVault) ? path.slice(inVault.length) : path))
    .filter((path) => path.toLowerCase().includes(query))
    .sort()
    .slice(0, mostChoices)
}

/** A Markdown note of the vault. The notes are looked at only while the list is open, since there may be many. */
export function NotePicker({ label, value, onChange }: PickerProps) {
  const pathsFor = (query: string) => {
    const { notes, vaultPath } = appStore.getState()
    return findNotePaths(notes, vaultPath, query)
  }
  const find = (query: string): PickerChoice[] => [
    { value: '', label: none, quiet: true },
    ...pathsFor(query).map((path) => ({ value: path, label: path, icon: FileText })),
  ]
  return (
    <SearchPicker
      label={label}
      value={value}
      shown={value || none}
      placeholder="Search notes..."
      find={find}
      note={(query) => (find(query).length > 1 ? undefined : 'No notes found')}
      onChoose={onChange}
    />
  )
}
