import { vaultPathRef, type BrainstormCardInput } from '#core/brainstorm/index.ts'
import { stripKnownNoteSuffix, type NoteRecord } from '#core/note-files/index.ts'
import { appStore, findTab } from '#core/workspace/index.ts'
import { isMarkdownNotePath, pathBaseName } from '#shared/paths/index.ts'

const MOST_BESIDE_CURRENT = 4

/** In rows of three. */
const noteCardInput = (path: string, index: number, vault: string | null): BrainstormCardInput => ({
  type: 'note',
  title: stripKnownNoteSuffix(pathBaseName(path)),
  ref: vaultPathRef(path, vault),
  x: 80 + (index % 3) * 300,
  y: 80 + Math.floor(index / 3) * 220,
})

export function cardsForNotes(notes: readonly Pick<NoteRecord, 'path'>[]): BrainstormCardInput[] {
  const { vaultPath } = appStore.getState()
  return notes.map(({ path }, index) => noteCardInput(path, index, vaultPath))
}

/** The open note with a few others; only these while none is open. */
export function cardsForCurrentNote(recentNotes: readonly Pick<NoteRecord, 'path'>[]): BrainstormCardInput[] {
  const state = appStore.getState()
  const open = [state.activeTabId, state.splitView.activeSecondaryTabId].map((id) => findTab(state, id)?.path)
  const current = open.find((path) => path && isMarkdownNotePath(path))
  const others = recentNotes.filter(({ path }) => path !== current).slice(0, MOST_BESIDE_CURRENT)
  return cardsForNotes(current ? [{ path: current }, ...others] : others)
}
