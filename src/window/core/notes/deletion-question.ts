import { stripLockedSuffix } from '#shared/paths/index.ts'
import { shellController } from '../platform/shell-controller.ts'
import { settingsStore } from '../settings/settings-store.ts'
import { countUnlistedFiles } from './unlisted-files.ts'

interface Question {
  title: string
  message: string
  buttons: [cancel: string, confirm: string]
}

const MOST_NAMES = 10

/** Names several entries in a sentence of its own. */
function whichOnes(names: readonly string[]): string {
  const shown = names.slice(0, MOST_NAMES).map((name) => `"${stripLockedSuffix(name)}"`)
  const last = names.length > MOST_NAMES ? `${(names.length - MOST_NAMES).toLocaleString()} more` : shown.pop()
  return `These are ${shown.join(', ')} and ${last}.`
}

/**
 * Returns the question before entries are deleted, which names them and says where they will go. `unlisted` is
 * the number of files in deleted folders that the file tree doesn't show.
 */
export function deletionQuestion(
  kind: 'item' | 'items' | 'note',
  named: string | readonly string[],
  unlisted = 0,
): Question {
  const isOne = typeof named === 'string'
  const entries = !isOne ? `${named.length} items` : named ? `"${stripLockedSuffix(named)}"` : `this ${kind}`
  const which = isOne ? '' : ` ${whichOnes(named)}`
  const others = `${unlisted.toLocaleString()} ${unlisted === 1 ? 'file' : 'files'} that Yorv doesn't show`
  const what = unlisted ? `${entries}, with ${others},` : entries
  const title = { item: 'Delete Item', items: 'Delete Items', note: 'Delete Note' }[kind]
  if (!settingsStore.getState().getSetting('files.trashInsteadOfDelete')) {
    return {
      title,
      message: `Are you sure you want to delete ${what} permanently?${which}`,
      buttons: ['Cancel', 'Delete'],
    }
  }
  if (kind === 'note') {
    return {
      title,
      message: `Are you sure you want to delete ${what}? It will be moved to Trash.`,
      buttons: ['Cancel', 'Delete'],
    }
  }
  return {
    title,
    message: `Are you sure you want to move ${what} to the trash?${which}`,
    buttons: ['Cancel', 'Move to Trash'],
  }
}

/** Asks the user, unless the settings switch the question off. `folders` are the folders among the entries. */
export async function mayDelete(
  kind: 'item' | 'items' | 'note',
  named: string | readonly string[],
  folders: string[] = [],
): Promise<boolean> {
  if (!settingsStore.getState().getSetting('files.confirmDelete')) return true
  const unlisted = await countUnlistedFiles(folders)
  return (await shellController.showConfirmDialog(deletionQuestion(kind, named, unlisted))) === 1
}
