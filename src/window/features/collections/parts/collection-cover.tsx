import { useState, type CSSProperties } from 'react'
import { collectionsController, type CollectionDefinition, type CollectionEntry } from '#core/collections/index.ts'
import { Icon } from '#core/ui/index.ts'
import { collectionLook } from './collection-look.ts'
import styles from './parts.module.css'

const initials = (name: string): string =>
  Array.from(name.matchAll(/[\p{L}\p{N}][^\s]*/gu), ([word]) => [...word][0]!.toUpperCase())
    .slice(0, 2)
    // Arabic letters don't join.
    .join('\u200c') || '?'

/** The same name always gets the same colour. */
function hueOf(name: string): number {
  let hue = 0
  for (const sign of name) hue = (hue * 31 + sign.charCodeAt(0)) % 360
  return hue
}

interface CollectionCoverProps {
  definition: CollectionDefinition
  entry?: CollectionEntry
  /** Instead of the entry's. */
  name?: string
  /** The address of the picture, instead of the entry's; null for none. */
  source?: string | null
}

/** The cover of an entry, or its initials. Fills the width that it is given. */
export function CollectionCover({ definition, entry, name = entry?.name ?? '', source }: CollectionCoverProps) {
  const [failed, setFailed] = useState<string | null>(null)
  const { icon, coverShape } = collectionLook(definition)
  const address = source === undefined ? collectionsController.loadCoverSrc(entry?.cover ?? null) : source
  if (address && address !== failed) {
    return (
      <span className={styles.cover} data-shape={coverShape}>
        <img src={address} alt="" loading="lazy" draggable={false} onError={() => setFailed(address)} />
      </span>
    )
  }
  return (
    <span
      className={`${styles.cover} ${styles.blank}`}
      data-shape={coverShape}
      style={{ '--hue': hueOf(name) } as CSSProperties}
      aria-hidden
    >
      <Icon of={icon} />
      {initials(name)}
    </span>
  )
}
