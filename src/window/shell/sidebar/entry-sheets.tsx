import { appStore, bookmarksController, vaultTree } from '#core/workspace/index.ts'
import { notesController } from '#core/notes/index.ts'
import { getPlatformCapabilities } from '#core/platform/index.ts'
import { BottomSheet } from '#core/ui/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { askForProtection, lockItem, protectionOf } from '../protected-items/protected-item-layer.tsx'
import { setExpanded } from '../shell-store.ts'
import { buildFileTreeMenuItems, moveTargetItems, type Entry } from './entry-menu.ts'
import { editName, sidebarStore } from './sidebar-store.ts'

async function deleteFromSheet({ path, isDirectory }: Entry): Promise<void> {
  if (!confirm(`Move "${pathBaseName(path)}" to trash?`)) return
  await notesController.delete(path, { closeTabs: true, refresh: isDirectory })
}

async function moveFromSheet({ path }: Entry, folder: string): Promise<void> {
  const result = await notesController.move(path, folder)
  if (result.success && result.newPath) setExpanded(folder, true)
  else alert(result.error)
}

/** The phone's sheets for an entry of the tree: its actions, and the folders to move it to. */
export function EntrySheets() {
  const entry = sidebarStore((state) => state.actionsOf)
  const moving = sidebarStore((state) => state.movingOf)
  const vaultPath = appStore((state) => state.vaultPath)
  const actions = (of: Entry) =>
    buildFileTreeMenuItems(of, {
      openInNewTab: (path) => notesController.open(path, 'read', true, 'sidebar'),
      onChangeIcon: () => sidebarStore.setState({ iconFolder: of.path }),
      onRename: () => editName(of.path),
      onMoveTo: () => sidebarStore.setState({ movingOf: of }),
      onDelete: () => void deleteFromSheet(of),
      onToggleBookmark: () => void bookmarksController.toggle(of.path),
      onProtect: () => void askForProtection('protect', of.path),
      onOpenProtected: () => void askForProtection('access', of.path),
      onRemoveProtection: () => void askForProtection('remove', of.path),
      onLock: () => lockItem(of.path),
      protectedState: protectionOf(of.path),
      supportsProtectedFiles: getPlatformCapabilities().protectedFiles,
    })
  const targets = (of: Entry) =>
    moveTargetItems(of, vaultPath!, vaultTree.getState().index?.folderPaths() ?? [], {
      onMove: (folder) => void moveFromSheet(of, folder),
    })
  return (
    <>
      <BottomSheet
        open={entry !== null}
        title={entry ? pathBaseName(entry.path) : undefined}
        actions={entry ? actions(entry) : []}
        onClose={() => sidebarStore.setState({ actionsOf: null })}
      />
      <BottomSheet
        open={moving !== null}
        title="Move to..."
        actions={moving && vaultPath ? targets(moving) : []}
        onClose={() => sidebarStore.setState({ movingOf: null })}
      />
    </>
  )
}
