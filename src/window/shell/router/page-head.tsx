import { ArrowLeft, ArrowRight, Ellipsis } from 'lucide-react'
import { renameNote } from '#core/services/notes-controller.ts'
import { displayName } from '#core/services/note-titles.ts'
import { stepTarget } from '#core/stores/tabs.ts'
import { useVault } from '#core/stores/vault-store.ts'
import { useWorkspace } from '#core/stores/workspace-store.ts'
import { IconButton, NameField, showMenu } from '#core/ui/index.ts'
import { step } from '../boot/commands.ts'
import { useKeysOf } from '../boot/shortcuts.ts'
import { fileActions } from '../file-actions.ts'
import { focusText } from '../focus-text.ts'
import { useShell } from '../shell-store.ts'
import './page-head.css'

export function PageHead({ path }: { path: string }) {
  const tabs = useWorkspace((state) => state.tabs)
  const index = useVault((state) => state.index)
  const naming = useShell((state) => state.naming === path)
  const backKeys = useKeysOf('shortcuts.goBack')
  const forwardKeys = useKeysOf('shortcuts.goForward')
  const exists = (other: string) => index?.find(other) !== undefined
  const rename = () => useShell.setState({ naming: path })
  const file = index?.find(path)

  return (
    <div className="page-head">
      <div>
        <IconButton icon={ArrowLeft} turns label="Go back" keys={backKeys} disabled={stepTarget(tabs, -1, exists) < 0} onClick={() => step(-1)} />
        <IconButton icon={ArrowRight} turns label="Go forward" keys={forwardKeys} disabled={stepTarget(tabs, 1, exists) < 0} onClick={() => step(1)} />
      </div>
      <div>
        {naming ? (
          <NameField
            className="running-head"
            name={displayName(path)}
            onDone={(name) => {
              useShell.setState({ naming: null })
              focusText()
              if (name) void renameNote(path, name)
            }}
          />
        ) : (
          <span className="running-head cut" data-tip="Double-click to rename" onDoubleClick={rename}>
            {displayName(path)}
          </span>
        )}
      </div>
      <div>
        {file && (
          <IconButton
            icon={Ellipsis}
            label="Note options"
            aria-haspopup="menu"
            onClick={(event) => void showMenu(fileActions(file, rename).slice(2), event.currentTarget)}
          />
        )}
      </div>
    </div>
  )
}
