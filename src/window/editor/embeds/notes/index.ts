import { linkResolver } from '../../extensions/links-and-menus/link-resolver.ts'
import { isNoteTarget } from '../attachments/index.ts'
import { embedLayer } from '../embed-layer.ts'
import { drawnEmbedTexts } from '../embed-texts.ts'
import { NoteEmbedWidget } from './note-embed-widget.ts'

export { noteOpener } from './note-opener.ts'

/** Shows embedded notes. They are found by their names, so all look again when the list of notes changes. */
export const noteEmbeds = embedLayer({
  find: (state) => drawnEmbedTexts(state.doc).filter(({ target }) => isNoteTarget(target, state)),
  draw({ target, alias }, state) {
    const name = target.trim()
    const title = alias ?? (name.replace(/#.*$/, '') || name.slice(1))
    return new NoteEmbedWidget(title, state.facet(linkResolver)(name))
  },
  isEdited: ({ from, to }, range) =>
    range.empty ? range.head >= from && range.head < to : range.from < to && range.to > from,
})
