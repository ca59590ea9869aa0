import { create } from 'zustand'
import { notesController, protectedFilesService, uiController } from '#core/controllers/index.ts'
import { appStore, findNote } from '#core/stores/index.ts'
import type { MenuEntry } from '#core/ui/index.ts'
import { openNote } from '../note-actions.ts'
import { setExpanded } from '../shell-store.ts'
import { ProtectedItemDialog } from './protected-item-dialog.tsx'
import type { ProtectedItemMode, ProtectedItemTarget } from './protected-item-request.ts'

const useRequest = create<{ target: ProtectedItemTarget | null }>(() => ({ target: null }))

export type ProtectionState = 'none' | 'locked' | 'unlocked'

export function protectionOf(path: string): ProtectionState {
  const isProtected = protectedFilesService.isProtectedPath(path) || findNote(appStore.getState().notes, path)?.protected
  if (!isProtected) return 'none'
  return protectedFilesService.isUnlocked(path) ? 'unlocked' : 'locked'
}

export async function askForProtection(mode: ProtectedItemMode, path: string): Promise<void> {
  const info = mode === 'protect' ? null : await protectedFilesService.info(path)
  const isDirectory = info ? info.kind === 'folder' : (findNote(appStore.getState().notes, path)?.isDirectory ?? false)
  useRequest.setState({ target: { mode, path, isDirectory, info } })
}

export function protectionActions(path: string, isDirectory: boolean): MenuEntry[] {
  const state = protectionOf(path)
  if (state === 'none') return [{ label: 'Protect with password...', run: () => void askForProtection('protect', path) }]
  const lock = () => {
    protectedFilesService.lock(path)
    uiController.showToast('Protected item locked', 'success')
  }
  return [
    state === 'locked'
      ? {
          label: isDirectory ? 'Unlock protected folder...' : 'Open protected item...',
          run: () => void askForProtection('access', path),
        }
      : { label: isDirectory ? 'Lock protected folder' : 'Lock protected item', run: lock },
    { label: 'Remove password protection...', run: () => void askForProtection('remove', path) },
  ]
}

/** Stands once in the window. */
export function ProtectedItemLayer() {
  const { target } = useRequest()
  if (!target) return null
  const close = () => useRequest.setState({ target: null })
  const closeAndList = () => {
    close()
    notesController.refreshVault().catch((error) => console.error('[protectedFiles] rescan failed:', error))
  }
  return (
    <ProtectedItemDialog
      key={`${target.mode} ${target.path}`}
      {...target}
      onClose={close}
      onComplete={closeAndList}
      onProtectionRemoved={closeAndList}
      onUnlocked={(rootPath, kind) => {
        close()
        if (kind === 'folder') setExpanded(rootPath, true)
        if (!target.isDirectory) openNote(target.path)
      }}
    />
  )
}
