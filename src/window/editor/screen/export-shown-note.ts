import { stripKnownNoteSuffix } from '#core/note-files/index.ts'
import { exportController, type ExportFormat } from '#core/export/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import type { MarkdownEditor } from './markdown-editor.ts'

/** Waits for a note that is still being read: until then the editor holds the text of the one before. */
export async function exportShownNote(editor: MarkdownEditor, format: ExportFormat): Promise<void> {
  await editor.untilRead()
  const { path, text } = editor
  if (path && text) await exportController.exportNote(format, stripKnownNoteSuffix(pathBaseName(path)), text, path)
}
