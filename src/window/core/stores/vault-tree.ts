import { create } from 'zustand'
import { FileIndex, type VaultFile } from '../services/file-index.ts'
import type { NoteRecord } from '../services/note-records.ts'
import { appStore } from './app-store.ts'
import { haveSamePlaces, notePlaces } from './note-list.ts'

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

function update(index: FileIndex, before: readonly NoteRecord[], after: readonly NoteRecord[]): void {
  const [old, now] = [notePlaces(before), notePlaces(after)]
  for (const path of old.keys()) if (!now.has(path)) index.remove(path)
  for (const note of after) {
    const known = before[old.get(note.path) ?? -1]
    if (known?.isDirectory !== note.isDirectory) index.add(asFile(note))
  }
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
    if (!index || state.vaultPath !== before.vaultPath) {
      return tree.setState({ index: build(state.vaultPath, state.notes), version: version + 1 })
    }
    if (haveSamePlaces(before.notes, state.notes)) return
    update(index, before.notes, state.notes)
    tree.setState({ version: version + 1 })
  })
  return tree
}

export const vaultTree = createVaultTree(appStore)
