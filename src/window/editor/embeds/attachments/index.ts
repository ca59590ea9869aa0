import type { EditorState } from '@codemirror/state'
import { isDrawingPath, isMarkdownNotePath } from '#shared/paths/index.ts'
import { shownNote } from '../../extensions/inline/picture-places.ts'
import { linkResolver } from '../../extensions/links-and-menus/link-resolver.ts'
import { embedLayer, touches } from '../embed-layer.ts'
import { drawnEmbedTexts, type EmbedText } from '../embed-texts.ts'
import { embedKindOf, getFileExtension } from './attachment-kind.ts'
import { AttachmentWidget } from './attachment-widget.ts'
import { embeddedFile } from './embedded-file.ts'
import '../embeds.css'

export { openUnlisted } from './unlisted-files.ts'

/** Whether an embed is that of a note. One with a dot in its name looks like a file, such as "Release 1.2 plan". */
export function isNoteTarget(target: string, state: EditorState): boolean {
  if (isDrawingPath(target) || embedKindOf(target) !== 'other') return false
  const path = target.split('#', 1)[0]!.trim()
  if (!getFileExtension(path) || isMarkdownNotePath(path)) return true
  const place = state.facet(linkResolver)(target.trim())
  return Boolean(place && isMarkdownNotePath(place.path))
}

const findAttachmentEmbeds = (state: EditorState): readonly EmbedText[] =>
  drawnEmbedTexts(state.doc).filter(({ target }) => !isDrawingPath(target) && !isNoteTarget(target, state))

/** Shows embedded files: pictures, players, documents, and a chip for all others. */
export const attachmentEmbeds = embedLayer<EmbedText>({
  find: findAttachmentEmbeds,
  draw({ target, alias }, state) {
    const notePath = state.facet(shownNote)()
    return new AttachmentWidget(target, alias, embeddedFile(target, notePath, state.facet(linkResolver)), notePath)
  },
  isEdited: touches,
})
