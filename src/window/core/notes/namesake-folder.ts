import { pathBaseName, pathDirName } from '#shared/paths/index.ts'
import { nameKey } from '../note-files/note-names.ts'
import { appStore } from '../workspace/app-store.ts'
import { vaultTree } from '../workspace/vault-tree.ts'
import { folderLabel } from './file-import.ts'

/** Returns the folder of a note if other notes have the same name, otherwise null. */
export function namesakeFolder(path: string): string | null {
  const { vaultPath } = appStore.getState()
  const namesakes = vaultTree.getState().index?.names.filesNamed(nameKey(pathBaseName(path)))
  return vaultPath && namesakes && namesakes.length > 1 ? folderLabel(pathDirName(path), vaultPath) : null
}
