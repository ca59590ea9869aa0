import { useEffect } from 'react'
import { create } from 'zustand'
import { notesController, protectedFilesService, type ProtectedItemInfo } from '#core/notes/index.ts'
import { appStore, findNote, focusedPath, uiController } from '#core/workspace/index.ts'
import { getPlatformCapabilities } from '#core/platform/index.ts'
import { leaveForGood } from '#core/focus/focus-trail.ts'
import { onWindowEvent } from '#core/registry/window-events.ts'
import type { MenuEntry } from '#core/ui/index.ts'
import { forwardSlashPath, isBelow, isLockedFilePath, isNoteLikePath, pathBaseName } from '#shared/paths/index.ts'
import { setExpanded } from '../shell-store.ts'
import { ProtectedItemDialog } from './protected-item-dialog.tsx'
import type { ProtectedItemMode, ProtectedItemTarget } from './protected-item-request.ts'

/** `asked` counts the requests. */
const useRequest = create<{ target: ProtectedItemTarget | null; asked: number }>(() => ({ target: null, asked: 0 }))
const endRequest = () => useRequest.setState({ target: null })

export type ProtectionState = 'none' | 'locked' | 'unlocked'

export function protectionOf(path: string): ProtectionState {
  const isProtected =
    protectedFilesService.isProtectedPath(path) || findNote(appStore.getState().notes, path)?.protected
  if (!isProtected || !getPlatformCapabilities().protectedFiles) return 'none'
  return protectedFilesService.isUnlocked(path) ? 'unlocked' : 'locked'
}

/**
 * Lists the vault again, and returns whether the item is still protected in it. The tree may show for a moment what was
 * there before the password was removed.
 */
async function isStillProtected(path: string): Promise<boolean> {
  await notesController.refreshVault()
  return findNote(appStore.getState().notes, path) !== undefined && protectionOf(path) !== 'none'
}

/** Without `info`, this says what the window knows of the item. */
function targetOf(mode: ProtectedItemMode, path: string, info: ProtectedItemInfo | null): ProtectedItemTarget {
  const { notes } = appStore.getState()
  // A note in a protected folder has no password of its own.
  const root = mode === 'protect' || info?.kind === 'file' ? path : protectedFilesService.rootOf(path)
  const isDirectory = info ? info.kind === 'folder' : (findNote(notes, root)?.isDirectory ?? false)
  const note = isLockedFilePath(path) && root !== forwardSlashPath(path) ? path : undefined
  return { mode, path: root, isDirectory, info, note }
}

/**
 * Asks at once, so that what is typed from now on is for the dialog. What the disk knows of the item, such as its recovery
 * questions, follows.
 */
export async function askForProtection(mode: ProtectedItemMode, path: string): Promise<void> {
  const asked = useRequest.getState().asked + 1
  const isAsked = () => useRequest.getState().target !== null && useRequest.getState().asked === asked
  useRequest.setState({ asked, target: targetOf(mode, path, null) })
  if (mode === 'protect') return
  const info = await protectedFilesService.info(path)
  if (info) {
    if (isAsked()) useRequest.setState({ target: targetOf(mode, path, info) })
  } else if (!(await isStillProtected(path)) && isAsked()) {
    leaveForGood()
    endRequest()
  }
}

/** A note in a protected folder is locked with its folder, and the user is told so. */
export function lockItem(path: string): void {
  const root = protectedFilesService.lock(path)
  const isFolderOfNote = root !== forwardSlashPath(path)
  const message = isFolderOfNote ? `Protected folder "${pathBaseName(root)}" locked` : 'Protected item locked'
  uiController.showToast(message, 'success')
}

/** Returns the menu entries that protect, lock or open a file. */
export function protectionActions(path: string): MenuEntry[] {
  const state = protectionOf(path)
  if (state === 'none')
    return [{ label: 'Protect with password...', run: () => void askForProtection('protect', path) }]
  return [
    state === 'locked'
      ? { label: 'Open protected item...', run: () => void askForProtection('access', path) }
      : { label: 'Lock protected item', run: () => lockItem(path) },
    { label: 'Remove password protection...', run: () => void askForProtection('remove', path) },
  ]
}

/** Shows the dialog. Render it once in the window. */
export function ProtectedItemLayer() {
  const { target, asked } = useRequest()
  useEffect(
    () =>
      onWindowEvent('yorv:open-protected-item', (detail) => {
        if (typeof detail?.path === 'string') void askForProtection('access', detail.path)
      }),
    [],
  )
  if (!target) return null
  /** Closes the dialog and lists the vault again, since the names of its files have changed. */
  const finish = (message: string) => {
    endRequest()
    uiController.showToast(message, 'success')
    notesController.refreshVault().catch((error) => console.error('[protectedFiles] rescan failed:', error))
  }
  const open = (path: string) => notesController.open(path, 'read', true, 'sidebar')
  return (
    <ProtectedItemDialog
      key={asked}
      {...target}
      onClose={endRequest}
      onComplete={() => finish('Item protected')}
      onProtectionRemoved={(path) => {
        finish('Protection removed')
        if (isNoteLikePath(path)) open(path)
      }}
      onUnlocked={(rootPath, kind) => {
        finish(kind === 'folder' ? 'Protected folder unlocked' : 'Protected item opened')
        if (kind === 'folder') setExpanded(rootPath, true)
        if (!target.isDirectory) return open(target.path)
        // If a note of the folder is shown, the user goes on in it.
        const shown = appStore.getState().currentView === 'files' && focusedPath()
        if (shown && isBelow(shown, rootPath)) notesController.open(shown, 'read')
      }}
    />
  )
}
