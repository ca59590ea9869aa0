import { create } from 'zustand'
import { FileIndex, type VaultFile } from '../services/file-index.ts'
import type { NoteRecord } from '../services/note-records.ts'
import { appStore } from './app-store.ts'
import { changeBetween, findNote, type NoteListChange } from './note-list.ts'

interface VaultTreeState {
  index: FileIndex | null
  /** Grows with each change of the index, which itself stays the same object. */
  version: number
}

const asFile = ({ path, isDirectory, modified }: NoteRecord): VaultFile => ({
  name: path.slice(path.lastIndexOf('/') + 1),
  path,
  isDirectory,
  modified: +modified,
})

/** Most changes concern one entry, and the tree is brought up to date without a look at the others. */
function update(index: FileIndex, before: readonly NoteRecord[], after: readonly NoteRecord[], change?: NoteListChange): void {
  if (!change) {
    for (const { path } of before) if (!findNote(after, path)) index.remove(path)
    for (const note of after) if (findNote(before, note.path)?.isDirectory !== note.isDirectory) index.add(asFile(note))
  } else if ('added' in change) for (const note of change.added) index.add(asFile(note))
  else if ('removed' in change) index.remove(change.removed)
  else index.rename(change.renamed.from, change.renamed.to)
}

/** The folders of the open vault. A saved note leaves them as they are, so that no tree is drawn again for it. */
export function createVaultTree(workspace: Pick<typeof appStore, 'getState' | 'subscribe'>) {
  const build = (vaultPath: string | null, notes: readonly NoteRecord[]) =>
    vaultPath === null ? null : new FileIndex(vaultPath, notes.map(asFile))
  const { vaultPath, notes } = workspace.getState()
  const tree = create<VaultTreeState>(() => ({ index: build(vaultPath, notes), version: 0 }))

  workspace.subscribe((state, before) => {
    if (state.vaultPath === before.vaultPath && state.notes === before.notes) return
    const { index, version } = tree.getState()
    // Before the first notes, the tree may show what it held the last time.
    if (!index || state.vaultPath !== before.vaultPath || !before.notes.length) {
      return tree.setState({ index: build(state.vaultPath, state.notes), version: version + 1 })
    }
    const change = changeBetween(before.notes, state.notes)
    if (change === null) return
    update(index, before.notes, state.notes, change)
    tree.setState({ version: version + 1 })
  })
  return tree
}

export const vaultTree = createVaultTree(appStore)
