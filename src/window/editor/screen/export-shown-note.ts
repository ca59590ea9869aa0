import { stripKnownNoteSuffix } from '#core/note-files/index.ts'
import { exportController, type ExportFormat } from '#core/export/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import type { MarkdownEditor } from './markdown-editor.ts'

/** Waits while the note is being read, since the editor still holds the text of the previous note. */
export async function exportShownNote(editor: MarkdownEditor, format: ExportFormat): Promise<void> {
  await editor.untilRead()
  const { path, text } = editor
  if (path && text) await exportController.exportNote(format, stripKnownNoteSuffix(pathBaseName(path)), text, path)
}
