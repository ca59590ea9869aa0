import type { Extension } from '@codemirror/state'
import { openEditorRegistry } from '#core/services/index.ts'
import { appStore } from '#core/stores/index.ts'
import { editorAutocomplete } from './editor-autocomplete.ts'
import { notesByTree } from './note-name-list.ts'

export { editorAutocomplete } from './editor-autocomplete.ts'
export { smartUrlPaste } from './smart-url-paste.ts'

/** Offers what the open vault holds. */
export const noteCompletion = (getNotePath: () => string | null): Extension =>
  editorAutocomplete(notesByTree, () => appStore.getState().tags, undefined, {
    getNotePath,
    save: (path) =>
      openEditorRegistry.flush(path).then(
        () => true,
        () => false,
      ),
  })
