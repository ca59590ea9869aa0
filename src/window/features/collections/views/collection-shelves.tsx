import { Plus } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import {
  collectionsController,
  useCollections,
  type CollectionDefinition,
  type CollectionEntry,
  type ShelfPlace,
} from '#core/collections/index.ts'
import { Button } from '#core/ui/index.ts'
import { CollectionEntryCard } from '../entry/collection-entry-card.tsx'
import { CollectionQuickAdd } from '../quick-add/collection-quick-add.tsx'
import { CollectionSettingsDialog } from '../settings/collection-settings-dialog.tsx'
import { CollectionTemplatePicker } from '../settings/collection-template-picker.tsx'
import { NewCollectionDialog } from '../settings/new-collection-dialog.tsx'
import { CollectionShelf } from './collection-shelf.tsx'
import styles from './views.module.css'

interface CollectionShelvesProps {
  where: ShelfPlace
  /** The id of a collection, to show no other. */
  only?: string
}

/** Shelves of covers, and the dialogs that they open. */
export function CollectionShelves({ where, only }: CollectionShelvesProps) {
  const { defs, entries, reloadDefs, reloadEntries } = useCollections()
  const [adding, setAdding] = useState<CollectionDefinition | null>(null)
  const [opened, setOpened] = useState<{ definition: CollectionDefinition; entry: CollectionEntry } | null>(null)
  const [changing, setChanging] = useState<CollectionDefinition | null>(null)
  const [isCreating, setCreating] = useState(false)

  const isLens = where === 'collections'
  const isReported = useRef(false)
  useEffect(() => {
    if (!isLens || !defs || isReported.current) return
    isReported.current = true
    collectionsController.lensViewed(defs.length)
  }, [isLens, defs])

  if (!defs) return null
  const shown = only === undefined ? defs : defs.filter(({ id }) => id === only)
  if (!isLens && !shown.length) return null
  const names = defs.map(({ name }) => name)
  const entriesOf = ({ id }: CollectionDefinition) => entries[id] ?? []
  const open = (definition: CollectionDefinition, entry: CollectionEntry) => {
    collectionsController.shelfEntryOpened(definition, where)
    setOpened({ definition, entry })
  }

  return (
    <div className={styles.lens}>
      {isLens && (
        <header className={styles.head}>
          <div>
            <h2>Collections</h2>
            <p>Movies, books and podcasts you want to remember, each with its own note.</p>
          </div>
          {shown.length > 0 && (
            <Button kind="main" icon={Plus} onClick={() => setCreating(true)}>
              New collection
            </Button>
          )}
        </header>
      )}
      {!shown.length && (
        <section className={styles.start} aria-labelledby="start-a-collection">
          <h3 id="start-a-collection">Start a collection</h3>
          <CollectionTemplatePicker takenNames={names} onCreated={() => void reloadDefs()} />
        </section>
      )}
      {shown.map((definition) => (
        <CollectionShelf
          key={definition.id}
          definition={definition}
          entries={entries[definition.id]}
          onAdd={() => {
            collectionsController.quickAddOpened(definition, isLens ? 'lens' : 'shelf')
            setAdding(definition)
          }}
          onOpen={(entry) => open(definition, entry)}
          onSettings={() => setChanging(definition)}
        />
      ))}

      {adding && (
        <CollectionQuickAdd
          definition={adding}
          onClose={() => setAdding(null)}
          onAdded={() => void reloadEntries()}
          onOpenEntry={(entry) => open(adding, entry)}
        />
      )}
      {opened && (
        <CollectionEntryCard
          key={opened.entry.path}
          definition={opened.definition}
          // The entry with the note's current content
          entry={entriesOf(opened.definition).find(({ path }) => path === opened.entry.path) ?? opened.entry}
          entries={entriesOf(opened.definition)}
          onClose={() => setOpened(null)}
          onChanged={reloadEntries}
        />
      )}
      {changing && (
        <CollectionSettingsDialog
          definition={changing}
          definitions={defs}
          entries={entriesOf(changing)}
          onClose={() => setChanging(null)}
          onChanged={() => void reloadDefs()}
        />
      )}
      {isCreating && (
        <NewCollectionDialog
          takenNames={names}
          onClose={() => setCreating(false)}
          onCreated={() => void reloadDefs()}
        />
      )}
    </div>
  )
}
