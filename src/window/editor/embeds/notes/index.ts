import { linkResolver } from '../../extensions/links-and-menus/link-resolver.ts'
import { embedLayer } from '../embed-layer.ts'
import type { EmbedText } from '../embed-texts.ts'
import { embedTitle, findNoteEmbeds } from './embedded-names.ts'
import { NoteEmbedWidget } from './note-embed-widget.ts'

export { wikilinkHoverPreview } from './hover-preview.ts'
export { noteOpener } from './note-opener.ts'

/** Shows embedded notes. They are found by their names, so all look again when the list of notes changes. */
export const noteEmbeds = embedLayer<EmbedText>({
  find: findNoteEmbeds,
  draw: (embed, state) => new NoteEmbedWidget(embedTitle(embed), state.facet(linkResolver)(embed.target.trim())),
  isEdited: ({ from, to }, range) =>
    range.empty ? range.head >= from && range.head < to : range.from < to && range.to > from,
})
