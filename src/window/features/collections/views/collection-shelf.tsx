import { Plus, Settings } from 'lucide-react'
import { memo, type CSSProperties } from 'react'
import {
  displayFieldValue,
  ratingMax,
  type CollectionDefinition,
  type CollectionEntry,
} from '#core/collections/index.ts'
import { Button, Icon, IconButton, SectionHead } from '#core/ui/index.ts'
import { CollectionCover } from '../parts/collection-cover.tsx'
import { collectionLook } from '../parts/collection-look.ts'
import { CollectionStars } from '../parts/collection-stars.tsx'
import { useCoverflow } from './use-coverflow.ts'
import styles from './views.module.css'

/** Shows the rating, or the status if there is no rating. */
function MetaLine({ definition: { fields }, entry }: { definition: CollectionDefinition; entry: CollectionEntry }) {
  const rating = fields.find(({ type }) => type === 'rating')
  const stars = rating && entry.values[rating.key]?.value
  if (rating && typeof stars === 'number') return <CollectionStars value={stars} max={ratingMax(rating)} />
  const status = fields.find(({ key }) => key === 'status')
  return status && <span className="cut">{displayFieldValue(status, entry.values.status?.value)}</span>
}

interface ShelfItemProps {
  definition: CollectionDefinition
  entry: CollectionEntry
  onOpen(entry: CollectionEntry): void
}

/** Isn't rendered again while the shelf scrolls. */
const ShelfItem = memo(function ShelfItem({ definition, entry, onOpen }: ShelfItemProps) {
  return (
    <li>
      <button type="button" title={entry.name} onClick={() => onOpen(entry)}>
        <CollectionCover definition={definition} entry={entry} />
        <b>{entry.name}</b>
        <small>
          <MetaLine definition={definition} entry={entry} />
        </small>
      </button>
    </li>
  )
})

/** The place of covers that aren't rendered. */
const Gap = ({ covers }: { covers: number }) =>
  covers > 0 && <li className={styles.gap} style={{ '--covers': covers } as CSSProperties} aria-hidden />

const NONE: readonly CollectionEntry[] = []

interface CollectionShelfProps {
  definition: CollectionDefinition
  /** Undefined until they are loaded. */
  entries: readonly CollectionEntry[] | undefined
  onAdd(): void
  onOpen(entry: CollectionEntry): void
  onSettings(): void
}

/** A row of covers that scrolls sideways. */
export function CollectionShelf({ definition, entries, onAdd, onOpen, onSettings }: CollectionShelfProps) {
  const { name } = definition
  const { icon, coverShape, entryNoun } = collectionLook(definition)
  const all = entries ?? NONE
  const { track, from, to, step } = useCoverflow(all)
  const isLong = all.length > to - from
  return (
    <section className={styles.shelf} data-shape={coverShape} aria-label={`${name} shelf`}>
      <SectionHead icon={icon} title={name} fact={entries?.length.toLocaleString()}>
        <Button icon={Plus} onClick={onAdd}>
          Add
        </Button>
        <IconButton icon={Settings} label={`${name} settings`} data-tip="Collection settings" onClick={onSettings} />
      </SectionHead>
      <ul
        ref={track}
        className={styles.track}
        data-long={isLong || undefined}
        tabIndex={0}
        aria-label={name}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowRight' && event.key !== 'ArrowLeft') return
          event.preventDefault()
          step(event.key === 'ArrowRight' ? 1 : -1)
        }}
      >
        <li>
          <button type="button" className={styles.add} onClick={onAdd}>
            <Icon of={Plus} />
            Add a {entryNoun}
          </button>
        </li>
        <Gap covers={from} />
        {all.slice(from, to).map((entry) => (
          <ShelfItem key={entry.path} definition={definition} entry={entry} onOpen={onOpen} />
        ))}
        <Gap covers={all.length - to} />
        {entries?.length === 0 && (
          <li className={styles.empty}>
            Search for a title and add your first {entryNoun}. It gets its own note for reviews.
          </li>
        )}
      </ul>
    </section>
  )
}
