import { useState } from 'react'
import { useCollections } from '#core/collections/index.ts'
import { CollectionQuickAdd } from './collection-quick-add.tsx'

/** The dialog over the names of what is in the first collection. */
export default function QuickAddFixture() {
  const { defs, entries } = useCollections()
  const [isOpen, setOpen] = useState(true)
  const definition = defs?.[0]
  if (!definition) return null
  return (
    <>
      <ul>
        {entries[definition.id]?.map(({ path, name }) => (
          <li key={path}>{name}</li>
        ))}
      </ul>
      <button type="button" onClick={() => setOpen(true)}>
        Add
      </button>
      {isOpen && (
        <CollectionQuickAdd
          definition={definition}
          onClose={() => setOpen(false)}
          onAdded={() => {}}
          onOpenEntry={({ name }) => (document.title = name)}
        />
      )}
    </>
  )
}
