import { ArrowLeft, ArrowRight, Ellipsis } from 'lucide-react'
import { useState } from 'react'
import { displayName } from '#core/note-files/note-titles.ts'
import { activeTabIdOf, appStore, findTab, vaultTree, type PaneId } from '#core/workspace/index.ts'
import { IconButton, NameField, showMenu } from '#core/ui/index.ts'
import { useKeysOf } from '#core/settings/index.ts'
import { fileActions } from '../file-actions.ts'
import { keepName, renameNote } from '../note-actions.ts'
import './page-head.css'

export function PageHead({ path, paneId }: { path: string; paneId: PaneId }) {
  const tab = appStore((state) => findTab(state, activeTabIdOf(state, paneId)))
  const isKnown = vaultTree(({ index }) => index?.find(path) !== undefined)
  const { navigateBack, navigateForward } = appStore.getState()
  const [naming, setNaming] = useState(false)
  const backKeys = useKeysOf('shortcuts.goBack')
  const forwardKeys = useKeysOf('shortcuts.goForward')
  const rename = () => setNaming(true)

  return (
    <div className="page-head">
      <div>
        <IconButton
          icon={ArrowLeft}
          turns
          data-repeats
          label="Go back"
          keys={backKeys}
          disabled={!tab || tab.historyIndex < 1}
          onClick={navigateBack}
        />
        <IconButton
          icon={ArrowRight}
          turns
          data-repeats
          label="Go forward"
          keys={forwardKeys}
          disabled={!tab || tab.historyIndex > tab.history.length - 2}
          onClick={navigateForward}
        />
      </div>
      <div>
        {naming ? (
          <NameField
            className="running-head"
            name={displayName(path)}
            keep={keepName(path)}
            onDone={(name) => {
              setNaming(false)
              return name && renameNote(path, name)
            }}
          />
        ) : (
          <span className="running-head cut" data-tip="Double-click to rename" onDoubleClick={rename}>
            {displayName(path)}
          </span>
        )}
      </div>
      <div>
        {isKnown && (
          <IconButton
            icon={Ellipsis}
            label="Note options"
            aria-haspopup="menu"
            onClick={(event) => void showMenu(fileActions(path, rename), event.currentTarget)}
          />
        )}
      </div>
    </div>
  )
}
