import { collectNoteTags } from '#shared/markdown/index.ts'
import { errorText } from '#shared/result.ts'
import { tagModel } from './tag-model.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { rewriteNote } from '../note-files/rewrite-note.ts'
import { uiController } from '../workspace/ui-controller.ts'

/** Puts the tag at the end of the note, into its last line when that is one of tags. */
function addTagToText(text: string, tag: string): string {
  const mark = `#${tag}`
  if (collectNoteTags(text).includes(tag.toLowerCase())) return text
  const words = text.trimEnd()
  const rest = text.slice(words.length) || '\n'
  const lastLine = words.slice(words.lastIndexOf('\n') + 1)
  const gap = /^#[^\s#]/.test(lastLine) ? ' ' : '\n\n'
  return words ? words + gap + mark + rest : `${mark}\n`
}

export const ConfirmAutoTagService = {
  /** The confirmation counts even when the tag cannot be written into the note. */
  async call(db: RuntimeDatabase, path: string, tag: string, rewrite: typeof rewriteNote): Promise<void> {
    await tagModel.confirmAutoTag(db, path, tag)
    try {
      await rewrite(path, (text) => addTagToText(text, tag))
    } catch (error) {
      console.error('[ConfirmAutoTagService] failed to write tag to file:', error)
      uiController.showToast(`#${tag} could not be written into the note: ${errorText(error)}`, 'error')
    }
  },
}
