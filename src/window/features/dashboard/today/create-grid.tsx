import { isNativeMobile } from '#core/platform/index.ts'
import { CREATE_TILES, type CreateTile as Tile } from '#core/new-items/create-tiles.ts'
import { commandFor, runCommand } from '#core/registry/commands.ts'
import { useKeysOf } from '#core/settings/index.ts'
import { Icon, Keys, SectionHead } from '#core/ui/index.ts'
import { dashboardController } from '#core/workspace/index.ts'
import styles from './today.module.css'

function CreateTile({ tile, position }: { tile: Tile; position: number }) {
  const { id, label, icon, shortcut, command } = tile
  const keys = useKeysOf(shortcut)
  function begin() {
    const platform = isNativeMobile() ? 'mobile' : 'desktop'
    dashboardController.createTileClicked({ tile: id, position, platform, surface: 'grid' })
    void runCommand(command, 'menu')
  }
  return (
    <button type="button" className="row" title={keys ? `${label} (${keys})` : label} onClick={begin}>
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
      {CREATE_TILES.filter(({ command }) => commandFor(command)).map((tile, position) => (
        <CreateTile key={tile.id} tile={tile} position={position} />
      ))}
    </div>
  </section>
)
