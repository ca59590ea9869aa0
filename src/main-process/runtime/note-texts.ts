import { LARGEST_INDEXED_NOTE } from '#shared/notes/index.ts'
import { forwardSlashPath, noteBaseName } from '#shared/paths/index.ts'
import { saveNoteInPages } from '../shell/save-pages.ts'
import { keepVaultFolder } from '../vault/files/index.ts'
import { connectNoteTexts, readNoteText, writeNoteText } from '../vault/note-texts/index.ts'
import type { Context } from './context.ts'

/** Reads and writes notes for the windows, and notifies the editors of every write. */
export function registerNoteTexts({ channels, pages, protection, indexing, getVaultPath, assertInsideVault }: Context) {
  const saveEditors = (path: string) => saveNoteInPages(pages, forwardSlashPath(path))
  keepVaultFolder(getVaultPath)
  connectNoteTexts({
    getVaultPath,
    protection,
    saveEditors,
    noteChanged(given, version, size) {
      const path = forwardSlashPath(given)
      pages.broadcast('note-written', { path, version })
      if (size <= LARGEST_INDEXED_NOTE) indexing.indexNoteContent(path, noteBaseName(path))
    },
    // Before the answer to the page that writes, which then tries again at the new place.
    noteMoved: (path, newPath) =>
      pages.broadcast('file-renamed', { oldPath: forwardSlashPath(path), newPath: forwardSlashPath(newPath) }),
  })

  channels.handle('runtime:notes:read', async (_page, path, { known, settled } = {}) => {
    assertInsideVault(path)
    if (settled) await saveEditors(path)
    return readNoteText(path, known)
  })
  channels.handle('runtime:notes:write', (_page, path, text, given) => {
    assertInsideVault(path)
    return writeNoteText(path, text, given)
  })
}
