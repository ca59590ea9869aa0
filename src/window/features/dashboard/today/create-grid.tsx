import { createTileActions, type CreateTileAction } from '#core/new-items/create-tiles.ts'
import { useKeysOf } from '#core/settings/index.ts'
import { Icon, Keys, SectionHead } from '#core/ui/index.ts'
import styles from './today.module.css'

function CreateTile({ label, icon, shortcut, onPress }: CreateTileAction) {
  const keys = useKeysOf(shortcut)
  return (
    <button
      type="button"
      className="row"
      title={keys ? `${label} (${keys})` : label}
      // A double click creates one thing, not two.
      onClick={onPress}
    >
      <span className="icon-tile">
        <Icon of={icon} />
      </span>
      <span className="cut">{label}</span>
      {keys && (
        <span className={`end ${styles.keys}`} aria-hidden>
          <Keys>{keys}</Keys>
        </span>
      )}
    </button>
  )
}

/** Begins something new. Leaves out what isn't part of the program. */
export const CreateGrid = () => (
  <section className={styles.create} aria-label="Create">
    <SectionHead title="Create" />
    <div className={styles.tiles}>
      {createTileActions('grid').map((tile) => (
        <CreateTile key={tile.id} {...tile} />
      ))}
    </div>
  </section>
)
