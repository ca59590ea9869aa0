import { useState } from 'react'
import {
  collectionsController,
  type CollectionDefinition,
  type CollectionEntry,
  type CollectionEntryPatch,
  type FieldValue,
  type ParsedFieldValue,
} from '#core/collections/index.ts'
import { finishBeforeLeaving } from '#core/lib/finish-before-leaving.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { showErrorToast } from '../parts/show-error-toast.ts'

interface Edit {
  value: FieldValue
  /** The entry's stored state at the time when saving failed. */
  failedOn?: CollectionEntry
}

interface EntryEdits {
  name: string
  valueOf(key: string): ParsedFieldValue
  saveName(name: string): Promise<void>
  saveValue(key: string, value: FieldValue): Promise<void> | undefined
}

/** The key for the entry's name. No field has it. */
const NAME = 'name'

/**
 * Returns the entry together with changes that are still being saved. Once they are saved, the note's own content
 * replaces them.
 */
export function useEntryEdits(
  definition: CollectionDefinition,
  entry: CollectionEntry,
  onChanged: () => Promise<void>,
): EntryEdits {
  const [edits, setEdits] = useState<Readonly<Record<string, Edit | undefined>>>({})
  // Changes are saved in their order, so that the last one wins.
  const [inTurn] = useState(createSerialQueue)

  function save(key: string, value: FieldValue, patch: CollectionEntryPatch) {
    const edit: Edit = { value }
    // If the field was changed again, the later change stays.
    const replace = (next?: Edit) => setEdits((last) => (last[key] === edit ? { ...last, [key]: next } : last))
    setEdits((last) => ({ ...last, [key]: edit }))
    const saving = inTurn(async () => {
      try {
        await collectionsController.updateEntry(definition, entry, patch)
        await onChanged()
        replace()
      } catch (error) {
        showErrorToast(error)
        replace({ value, failedOn: entry })
      }
    })
    return finishBeforeLeaving(saving)
  }

  const editOf = (key: string) => {
    const edit = edits[key]
    return edit?.failedOn && edit.failedOn !== entry ? undefined : edit
  }
  const valueOf = (key: string): ParsedFieldValue => editOf(key) ?? entry.values[key] ?? { value: null }
  return {
    name: (editOf(NAME)?.value as string | undefined) ?? entry.name,
    valueOf,
    saveName: (name) => save(NAME, name, { name }),
    saveValue(key, value) {
      const { value: last, invalid } = valueOf(key)
      const isSame = invalid === undefined && JSON.stringify(last) === JSON.stringify(value)
      return isSame ? undefined : save(key, value, { values: { [key]: value } })
    },
  }
}
