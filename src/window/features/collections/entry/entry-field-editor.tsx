import type { CollectionField, FieldValue, ParsedFieldValue } from '#core/collections/index.ts'
import { Checkbox, useDraft } from '#core/ui/index.ts'
import { ChoiceChips } from '../parts/choice-chips.tsx'
import { EntryRatingInput } from './entry-rating-input.tsx'
import { EntryTextInput } from './entry-text-input.tsx'

interface DateInputProps {
  label: string
  value: string
  onSave(date: string | null): void
}

function DateInput({ label, value, onSave }: DateInputProps) {
  // The field can't show a date in another format. The old text stays until the user enters a new date.
  const draft = useDraft(value, (date) => onSave(date || null))
  return (
    <label className="field">
      <input type="date" aria-label={label} max="9999-12-31" data-unset={!draft.value || undefined} {...draft} />
    </label>
  )
}

interface EntryFieldEditorProps {
  field: CollectionField
  /** The note of the entry. */
  path: string
  value: ParsedFieldValue
  onSave(value: FieldValue): unknown
}

export function EntryFieldEditor({ field, path, value: { value }, onSave }: EntryFieldEditorProps) {
  const { type, label, options = [] } = field
  switch (type) {
    case 'choice':
      return (
        <ChoiceChips
          label={label}
          options={options}
          chosen={typeof value === 'string' ? value : null}
          onChoose={(option) => onSave(option === value ? null : option)}
        />
      )
    case 'rating':
      return <EntryRatingInput field={field} value={typeof value === 'number' ? value : null} onSave={onSave} />
    case 'boolean':
      return (
        <label>
          <Checkbox label={label} checked={value === true} onChange={onSave} />
          {value === true ? 'Yes' : 'No'}
        </label>
      )
    case 'date':
      return <DateInput label={label} value={typeof value === 'string' ? value : ''} onSave={onSave} />
    case 'text':
    case 'number':
    case 'tags':
    case 'url':
    case 'note':
    case 'image':
      return <EntryTextInput field={field} path={path} value={value} onSave={onSave} />
  }
}
