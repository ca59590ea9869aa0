import { useStore } from 'zustand'
import { notesController } from '#core/notes/index.ts'
import { tagsController } from '#core/tags/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { changeBetween } from '#shared/notes/index.ts'
import { previewModeFacet } from '../extensions/live-preview/index.ts'
import type { NotePartProps } from '../screen/note-parts.ts'
import { NoteTagFooter } from './note-tag-footer.tsx'

/** In milliseconds. After this time, a confirmed tag is in the note's text. */
const TAG_WRITTEN_MS = 500

function FooterOfNote({ editor, path }: NotePartProps) {
  const shown = useStore(editor.shown)
  const autoTags = appStore((state) => state.autoTags)
  const { view } = editor

  /** Changes the text as if the user had typed. */
  function edit(change: { from: number; to?: number; insert: string }, cursor?: number) {
    const { readOnly } = view.state
    const isOnlyPreviewed = readOnly && shown.isWritable && view.state.facet(previewModeFacet)
    if (editor.path !== path || (readOnly && !isOnlyPreviewed))
      return uiController.showToast('This note can not be changed now', 'error')
    const selection = cursor === undefined ? undefined : { anchor: cursor }
    view.dispatch({ changes: change, selection, scrollIntoView: cursor !== undefined, userEvent: 'input.complete' })
  }

  const decide = async (work: Promise<void>): Promise<boolean> => {
    try {
      await work
      return true
    } catch (error) {
      console.error('[Editor] Error changing suggested tag:', error)
      uiController.showToast('The suggestion could not be changed', 'error')
      return false
    }
  }

  async function confirm(tag: string) {
    if (!(await decide(tagsController.confirmAutoTag(path, tag, notesController.rewriteAsAct)))) return
    setTimeout(() => {
      // If the user goes on writing, the cursor stays where it is.
      if (editor.path !== path || view.hasFocus) return
      const { doc } = view.state
      view.dispatch({ selection: { anchor: doc.line(doc.lines).from }, scrollIntoView: true })
    }, TAG_WRITTEN_MS)
  }

  return (
    <NoteTagFooter
      notePath={path}
      content={shown.path === path ? shown.text : ''}
      readText={() => (editor.path === path ? editor.text : null)}
      autoTags={autoTags.filter(({ note_path }) => note_path === path)}
      onConfirmTag={(tag) => void confirm(tag)}
      onRejectTag={(tag) => void decide(tagsController.rejectAutoTag(path, tag))}
      onTagClick={(tag) => void tagsController.setActiveTag(tag)}
      onRefreshTags={() => void tagsController.loadAutoTagsForNote(path)}
      onAppendToNote={(text) => edit({ from: view.state.doc.length, insert: text })}
      onReplaceNote={(text) =>
        edit(changeBetween(editor.text, text), Math.min(view.state.selection.main.head, text.length))
      }
    />
  )
}

const TagFooter = (note: NotePartProps) => <FooterOfNote key={note.path} {...note} />
export default TagFooter
