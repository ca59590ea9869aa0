import { Keys } from '#core/ui/index.ts'
import { useKeysOf } from '#core/settings/index.ts'
import { newNote, openSearch, toggleSidebar } from '../actions.ts'
import './start-keys.css'

/** Shortcuts that are shown while no note is open. */
export function StartKeys() {
  const entries = [
    ['New Note', useKeysOf('shortcuts.newNote'), newNote],
    ['Search', useKeysOf('shortcuts.search'), openSearch],
    ['Toggle Sidebar', useKeysOf('shortcuts.toggleSidebar'), toggleSidebar],
  ] as const
  return (
    <div className="start-keys">
      {entries.map(([name, keys, run]) => (
        <button key={name} type="button" className="row" onClick={run}>
          <span className="cut">{name}</span>
          <Keys>{keys}</Keys>
        </button>
      ))}
    </div>
  )
}
