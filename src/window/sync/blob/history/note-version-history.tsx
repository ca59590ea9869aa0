import { useStore } from 'zustand'
import type { MarkdownEditor } from '#editor/screen/markdown-editor.ts'
import { stripKnownNoteSuffix } from '#core/note-files/index.ts'
import { NOT_UTF8, StoredText } from '#shared/notes/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { VersionHistoryPanel } from './version-history-panel.tsx'

interface NoteVersionHistoryProps {
  editor: MarkdownEditor
  onClose(): void
}

/** Over an editor. A restored revision is an edit of its text, which the user can undo. */
export default function NoteVersionHistory({ editor, onClose }: NoteVersionHistoryProps) {
  const { path } = useStore(editor.shown)
  if (!path) return null
  return (
    <VersionHistoryPanel
      // Another note may be opened from outside: a revision that is shown must not be restored into it.
      key={path}
      notePath={path}
      noteTitle={stripKnownNoteSuffix(pathBaseName(path))}
      currentContent={editor.text}
      onSave={() => editor.saveStep()}
      write={async (notePath, text) => {
        if (editor.path !== notePath) throw new Error('Another note is open.')
        const { isWritable, isWriteProtected } = editor.shown.getState()
        if (!isWritable) throw new Error(isWriteProtected ? 'The file of this note is read-only.' : NOT_UTF8)
        editor.replaceEditorContent(new StoredText(text).text)
        if (!(await editor.saveStep())) throw new Error('The restored text could not be saved.')
      }}
      onClose={onClose}
    />
  )
}
