import { create } from 'zustand'
import { appStore } from './app-store.ts'
import { activeTabIdOf, findTab, focusedPaneOf } from './tab-changes.ts'

/** Notes whose last text has not reached the disk. */
export const unsavedNotes = create<{ paths: ReadonlySet<string> }>(() => ({ paths: new Set() }))

export function setUnsaved(path: string, unsaved: boolean): void {
  const { paths } = unsavedNotes.getState()
  if (paths.has(path) === unsaved) return
  const next = new Set(paths)
  if (unsaved) next.add(path)
  else next.delete(path)
  unsavedNotes.setState({ paths: next })
  const state = appStore.getState()
  const shown = findTab(state, activeTabIdOf(state, focusedPaneOf(state)))?.path
  state.setHasChanges(Boolean(shown && next.has(shown)))
}
