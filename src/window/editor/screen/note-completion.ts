import type { Extension } from '@codemirror/state'
import { openEditorRegistry } from '#core/note-files/index.ts'
import { NoteNames } from '#core/note-files/note-names.ts'
import { appStore, vaultTree } from '#core/workspace/index.ts'
import { slashCommandSource } from '../commands/index.ts'
import { editorAutocomplete } from '../extensions/completion/index.ts'

/** Offers the notes, tags and tasks of the open vault. */
export const noteCompletion = (getNotePath: () => string | null): Extension =>
  editorAutocomplete(
    () => vaultTree.getState().index?.names ?? new NoteNames(),
    () => appStore.getState().tags,
    slashCommandSource({ getNotePath, getVaultPath: () => appStore.getState().vaultPath }),
    {
      getNotePath,
      save: (path) =>
        openEditorRegistry.flush(path).then(
          () => true,
          () => false,
        ),
    },
  )
