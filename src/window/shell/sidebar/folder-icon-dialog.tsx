import { Check, Folder, X } from 'lucide-react'
import type { CSSProperties } from 'react'
import { localTextStorage } from '#core/platform/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { Icon, IconButton, Modal } from '#core/ui/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { FOLDER_ICONS, readFolderIcons, setFolderIcon, writeFolderIcons, type FolderIcon } from './folder-icons.ts'
import { sidebarStore } from './sidebar-store.ts'
import './folder-icon-dialog.css'

interface FolderIconDialogProps {
  folderPath: string
  currentIconId: string
  onChoose(id: string): void
  onClose(): void
}

const GROUPS: readonly FolderIcon['group'][] = ['Core', 'Work', 'Personal']

export function FolderIconDialog({ folderPath, currentIconId, onChoose, onClose }: FolderIconDialogProps) {
  return (
    <Modal className="folder-icons" label="Change Folder Icon" onClose={onClose}>
      <header>
        <Icon of={Folder} />
        <div>
          <h2>Change Folder Icon</h2>
          <p className="cut">{pathBaseName(folderPath) || 'Folder'}</p>
        </div>
        <IconButton icon={X} label="Close" className="end" onClick={onClose} />
      </header>
      {GROUPS.map((group) => (
        <section key={group} aria-label={group}>
          <h3 className="caption">{group}</h3>
          <div className="choices">
            {FOLDER_ICONS.filter((icon) => icon.group === group).map(({ id, label, color, Icon: Shape }) => (
              <button
                key={id}
                type="button"
                title={label}
                aria-pressed={id === currentIconId}
                data-first={id === currentIconId || undefined}
                style={{ '--kind': color } as CSSProperties}
                onClick={() => onChoose(id)}
              >
                <Icon of={Shape} />
                <span className="cut">{label}</span>
                {id === currentIconId && <Icon of={Check} small className="chosen" />}
              </button>
            ))}
          </div>
        </section>
      ))}
    </Modal>
  )
}

/** Shows the dialog while `iconFolder` is set. */
export function FolderIconLayer() {
  const folder = sidebarStore((state) => state.iconFolder)
  const current = sidebarStore((state) => (folder ? state.folderIcons.get(folder) : undefined))
  if (!folder) return null
  const close = () => sidebarStore.setState({ iconFolder: null })
  function choose(id: string) {
    // Another window may have changed other icons.
    const folderIcons = setFolderIcon(readFolderIcons(localTextStorage), folder!, id)
    sidebarStore.setState({ folderIcons })
    if (!writeFolderIcons(localTextStorage, folderIcons)) uiController.showToast('Could not save folder icon', 'error')
    close()
  }
  return (
    <FolderIconDialog
      folderPath={folder}
      currentIconId={current ?? FOLDER_ICONS[0].id}
      onChoose={choose}
      onClose={close}
    />
  )
}
