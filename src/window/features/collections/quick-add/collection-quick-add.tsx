import { Plus, Search, X } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useRef, useState, type KeyboardEvent, type MouseEvent } from 'react'
import {
  COLLECTION_TEMPLATES,
  type CollectionDefinition,
  type CollectionEntry,
  type CollectionLookupResult,
} from '#core/collections/index.ts'
import { Button, Icon, IconButton, Modal, Spinner, TextField, useBeforeLeaving } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { ChoiceChips } from '../parts/choice-chips.tsx'
import { collectionLook } from '../parts/collection-look.ts'
import { LookupFace } from '../parts/lookup-face.tsx'
import parts from '../parts/parts.module.css'
import { showErrorToast } from '../parts/show-error-toast.ts'
import { createQuickAdd, quickFields } from './quick-add.ts'
import styles from './quick-add.module.css'

interface CollectionQuickAddProps {
  definition: CollectionDefinition
  onClose(): void
  onAdded(): void
  /** For an entry that is there already. */
  onOpenEntry(entry: CollectionEntry): void
}

/** Adds entries to a collection: a title is looked up while it is typed, and one key makes the best match a note. */
export function CollectionQuickAdd({ definition, onClose, onAdded, onOpenEntry }: CollectionQuickAddProps) {
  const [useQuickAdd] = useState(() =>
    createQuickAdd(definition, {
      onAdded(name) {
        uiController.showToast(`Added ${name} to ${definition.name}`, 'success')
        onAdded()
      },
      onError: showErrorToast,
    }),
  )
  const state = useQuickAdd()
  const { text, results, active, isSearching, isWaiting, isAdding, isAdded, duplicate } = state
  const listId = useId()
  const list = useRef<HTMLDivElement>(null)
  const { close } = state
  useEffect(() => () => void close(), [close])
  // By then, the user may have closed this dialog and opened the next one.
  const end = useEffectEvent(onClose)
  useEffect(() => {
    if (isAdded) end()
  }, [isAdded])
  useBeforeLeaving(isWaiting || isAdding, close)
  useEffect(() => {
    list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [active])

  const hint =
    COLLECTION_TEMPLATES.find(({ id }) => id === definition.template)?.searchHint ?? `Add to ${definition.name}`
  const typed = text.trim()

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'ArrowDown') state.move(1)
    else if (event.key === 'ArrowUp') state.move(-1)
    else if (event.key === 'Enter') state.enter()
    else return
    event.preventDefault()
  }

  const rowProps = (at: number, result: CollectionLookupResult | null) => ({
    id: `${listId}-${at}`,
    type: 'button' as const,
    role: 'option',
    className: `row ${parts.found}`,
    'aria-selected': at === active && !isSearching,
    tabIndex: -1,
    disabled: isAdding,
    onPointerMove: () => state.setActive(at),
    // The focus stays in the field.
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
    onClick: () => void state.add(result),
  })

  return (
    <Modal className={`dialog ${styles.quickAdd}`} label={definition.name} onClose={onClose}>
      <header>
        <Icon of={collectionLook(definition).icon} />
        <h2 className="cut">{definition.name}</h2>
        <IconButton icon={X} label="Close" onClick={onClose} />
      </header>
      <div className={styles.search}>
        <TextField
          data-first
          role="combobox"
          label={hint}
          placeholder={hint}
          icon={Search}
          value={text}
          onChange={state.setText}
          onKeyDown={onKeyDown}
          readOnly={isAdding}
          aria-expanded={typed !== ''}
          aria-controls={typed ? listId : undefined}
          aria-activedescendant={typed && !isSearching ? `${listId}-${active}` : undefined}
        />
        {isSearching && <Spinner />}
      </div>
      {quickFields(definition).map(({ key, label, options = [] }) => (
        <ChoiceChips
          key={key}
          label={label}
          options={options}
          chosen={state.chosen[key]}
          onChoose={(option) => state.choose(key, option)}
        />
      ))}
      {duplicate && (
        <div className={styles.duplicate} role="status">
          <span>
            <b>{duplicate.name}</b> is already in {definition.name}.
          </span>
          <Button
            kind="main"
            onClick={() => {
              onClose()
              onOpenEntry(duplicate)
            }}
          >
            Open it
          </Button>
        </div>
      )}
      {typed && (
        <div className={styles.results} ref={list} id={listId} role="listbox" aria-label="Results">
          {results.map((result, at) => (
            <button key={result.id} {...rowProps(at, result)}>
              <LookupFace definition={definition} result={result} line={result.subtitle} />
            </button>
          ))}
          <button {...rowProps(results.length, null)}>
            <span className={styles.plus}>
              <Icon of={Plus} />
            </span>
            <span className="cut">
              <b className="cut">Add “{typed}”</b>
              <small className="cut">Just the name, fill in the rest later</small>
            </span>
          </button>
        </div>
      )}
      <p className={`hint ${styles.hint}`} role="status">
        {hintOf()}
      </p>
    </Modal>
  )

  function hintOf(): string {
    if (!typed) return 'Pick a result and the cover and details fill in. Press Enter to add the top match.'
    if (isSearching && !results.length) return isWaiting ? 'Finding the best match…' : 'Searching…'
    if (isWaiting) return 'Adding the best match…'
    return state.error && !isSearching ? `${state.error}. You can still add it by name.` : ''
  }
}
