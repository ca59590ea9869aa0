import type { EditorState } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { linkResolver, type LinkPlace } from '../../extensions/links-and-menus/link-resolver.ts'
import { isModClick } from '../../extensions/links-and-menus/pointer.ts'
import { PlainWidget } from '../../extensions/live-preview/index.ts'
import { actionButton } from '../action-button.ts'
import { isNoteTarget } from '../attachments/index.ts'
import { embedLayer } from '../embed-layer.ts'
import { drawnEmbedTexts, type EmbedText } from '../embed-texts.ts'
import { icon } from '../icons.ts'
import { noteOpener } from './note-opener.ts'

export const findNoteEmbeds = (state: EditorState): readonly EmbedText[] =>
  drawnEmbedTexts(state.doc).filter(({ target }) => isNoteTarget(target, state))

/** The name above an embedded note: its alias, or what it names. */
export function embedTitle({ target, alias }: EmbedText): string {
  const name = target.trim()
  return alias ?? (name.replace(/#.*/s, '') || name.slice(1))
}

export function titleButton(title: string, place: LinkPlace | null | undefined, view: EditorView): HTMLButtonElement {
  const button = actionButton('cm-note-embed-title', title, (event) => {
    if (place) view.state.facet(noteOpener)(place, isModClick(event))
  })
  button.disabled = !place
  button.prepend(icon('file'))
  return button
}

class NoteNameWidget extends PlainWidget {
  readonly title: string
  readonly target: string
  constructor(title: string, target: string) {
    super()
    this.title = title
    this.target = target
  }
  override toDOM(view: EditorView) {
    return titleButton(this.title, view.state.facet(linkResolver)(this.target), view)
  }
}

/** Inside an embedded note, others are only named: two notes may embed each other. */
export const embeddedNames = embedLayer<EmbedText>({
  find: findNoteEmbeds,
  draw: (embed) => new NoteNameWidget(embedTitle(embed), embed.target.trim()),
  isEdited: () => false,
})
