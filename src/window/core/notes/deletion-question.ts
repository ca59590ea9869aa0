import { shellController } from '../platform/shell-controller.ts'
import { settingsStore } from '../settings/settings-store.ts'

interface Question {
  title: string
  message: string
  buttons: [cancel: string, confirm: string]
}

/**
 * What is asked before entries are deleted, with the truth about where they go. One item by its name, several by their
 * number; a note is deleted from its tab.
 */
export function deletionQuestion(kind: 'item' | 'items' | 'note', named: string | number): Question {
  const what = typeof named === 'number' ? `${named} items` : named ? `"${named}"` : `this ${kind}`
  const title = { item: 'Delete Item', items: 'Delete Items', note: 'Delete Note' }[kind]
  if (!settingsStore.getState().getSetting('files.trashInsteadOfDelete')) {
    return { title, message: `Are you sure you want to delete ${what} permanently?`, buttons: ['Cancel', 'Delete'] }
  }
  if (kind === 'note') {
    return {
      title,
      message: `Are you sure you want to delete ${what}? It will be moved to Trash.`,
      buttons: ['Cancel', 'Delete'],
    }
  }
  return { title, message: `Are you sure you want to move ${what} to the trash?`, buttons: ['Cancel', 'Move to Trash'] }
}

/** Asks, unless the user has switched the question off in the settings. */
export async function mayDelete(...named: Parameters<typeof deletionQuestion>): Promise<boolean> {
  if (!settingsStore.getState().getSetting('files.confirmDelete')) return true
  return (await shellController.showConfirmDialog(deletionQuestion(...named))) === 1
}
