import { vaultPathRef, type BrainstormCardInput } from '#shared/brainstorm/index.ts'
import { stripKnownNoteSuffix, type NoteRecord } from '#core/note-files/index.ts'
import { appStore, findTab } from '#core/workspace/index.ts'
import { isMarkdownNotePath, pathBaseName } from '#shared/paths/index.ts'

const MOST_BESIDE_CURRENT = 4

export function cardsForNotes(notes: readonly Pick<NoteRecord, 'path'>[]): BrainstormCardInput[] {
  const { vaultPath } = appStore.getState()
  return notes.map(({ path }) => ({
    type: 'note',
    title: stripKnownNoteSuffix(pathBaseName(path)),
    ref: vaultPathRef(path, vaultPath),
  }))
}

/** The open note, or the one from which the user came to the dashboard, with a few others. */
export function cardsForCurrentNote(recentNotes: readonly Pick<NoteRecord, 'path'>[]): BrainstormCardInput[] {
  const state = appStore.getState()
  const tabs = [state.activeTabId, state.splitView.activeSecondaryTabId, state.previousActiveTabId]
  const open = tabs.map((id) => findTab(state, id)?.path)
  const current = open.find((path) => path && isMarkdownNotePath(path))
  const others = recentNotes.filter(({ path }) => path !== current).slice(0, MOST_BESIDE_CURRENT)
  return cardsForNotes(current ? [{ path: current }, ...others] : others)
}
