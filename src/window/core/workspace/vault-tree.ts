import { create } from 'zustand'
import { FileIndex, vaultFileOf } from '../note-files/file-index.ts'
import { inTurns, SHORT_LIST } from '../lib/in-turns.ts'
import type { NoteRecord } from '../note-files/note-records.ts'
import { appStore } from './app-store.ts'
import { changeBetween, findNote, type NoteListChange } from './note-list.ts'

interface VaultTreeState {
  index: FileIndex | null
  /** Increases with each change of the index, which itself stays the same object. */
  version: number
  /** False while the vault is being read. Until then, files that the index lacks may still exist. */
  isComplete: boolean
}

/** Updates the tree after a change. Most changes concern one entry, and then no other entry is checked. */
function update(
  index: FileIndex,
  before: readonly NoteRecord[],
  after: readonly NoteRecord[],
  change?: NoteListChange,
): void {
  if (!change) {
    for (const { path } of before) if (!findNote(after, path)) index.remove(path)
    for (const note of after)
      if (findNote(before, note.path)?.isDirectory !== note.isDirectory) index.add(vaultFileOf(note))
  } else if ('added' in change) for (const note of change.added) index.add(vaultFileOf(note))
  else if ('removed' in change) for (const path of change.removed) index.remove(path)
  else for (const { from, to } of change.renamed) index.rename(from, to)
}

/** The folders of the open vault. Saving a note doesn't change them, so no tree is drawn again. */
export function createVaultTree(workspace: Pick<typeof appStore, 'getState' | 'subscribe'>) {
  const tree = create<VaultTreeState>(() => ({ index: null, version: 0, isComplete: false }))
  const show = (index: FileIndex | null, isComplete = true) =>
    tree.setState(({ version }) => ({ index, isComplete, version: version + 1 }))
  /** The list from which a new index is being built. */
  let reading: readonly NoteRecord[] | null = null

  /** Builds a new index in short turns. Meanwhile the tree shows the old one. */
  async function readInTurns(vaultPath: string, notes: readonly NoteRecord[]): Promise<void> {
    reading = notes
    const index = new FileIndex(vaultPath)
    await inTurns(
      notes,
      (note) => index.add(vaultFileOf(note)),
      () => reading === notes,
    )
    if (reading !== notes) return
    reading = null
    const latest = workspace.getState().notes
    const change = changeBetween(notes, latest)
    if (change !== null) update(index, notes, latest, change)
    show(index)
  }

  function build(vaultPath: string | null, notes: readonly NoteRecord[]): void {
    reading = null
    if (vaultPath === null) return show(null, false)
    if (notes.length <= SHORT_LIST) return show(new FileIndex(vaultPath, notes.map(vaultFileOf)), notes.length > 0)
    if (tree.getState().index?.root !== vaultPath) show(new FileIndex(vaultPath), false)
    void readInTurns(vaultPath, notes)
  }

  build(workspace.getState().vaultPath, workspace.getState().notes)
  workspace.subscribe((state, before) => {
    if (state.vaultPath === before.vaultPath && state.notes === before.notes) return
    const { index } = tree.getState()
    // Until the first notes are listed, the tree may show what it held at the last time.
    if (!index || state.vaultPath !== before.vaultPath || !before.notes.length)
      return build(state.vaultPath, state.notes)
    if (reading) return
    const change = changeBetween(before.notes, state.notes)
    if (change === null) return
    update(index, before.notes, state.notes, change)
    show(index)
  })
  return tree
}

export const vaultTree = createVaultTree(appStore)
