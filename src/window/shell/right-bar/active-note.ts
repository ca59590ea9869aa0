import { appStore, findNote } from '#core/workspace/index.ts'
import { focusedPath } from '../active-note.ts'

export const useFocusedPath = (): string | null => appStore(focusedPath)

export const useNoteAt = (path: string | null) => appStore((state) => (path ? findNote(state.notes, path) : undefined))
