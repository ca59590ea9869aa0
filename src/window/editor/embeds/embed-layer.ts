import {
  StateEffect,
  StateField,
  type EditorState,
  type Extension,
  type SelectionRange,
  type StateEffectType,
} from '@codemirror/state'
import { Decoration, EditorView, ViewPlugin, type DecorationSet, type WidgetType } from '@codemirror/view'
import { documentParsed, syntaxTreeField, type TextRange } from '#editor/dialect/index.ts'
import { inlineAnalysisField } from '../extensions/inline/inline-analysis.ts'
import {
  editorFocus,
  editorFocusField,
  forceLivePreviewRefresh,
  isLivePreviewHeld,
  previewModeFacet,
  releasesLivePreviewHold,
} from '../extensions/live-preview/index.ts'
import { embedTextField } from './embed-texts.ts'

export interface EmbedLayer<Embed extends TextRange> {
  /** In document order. Asked at every key: has to cost no more than what the key changed. */
  find(state: EditorState): readonly Embed[]
  /** An equal widget keeps its element: don't compare places, or text typed above redraws the embed. */
  draw(embed: Embed, state: EditorState): WidgetType
  /** Whether one of the cursors is at the embed, which shows its text then. Asked while the editor has the focus. */
  isEdited(embed: Embed, range: SelectionRange): boolean
  /** For embeds that take whole lines. */
  block?: boolean
}

/** What embeds show has changed outside of the text; those whose widgets differ now are drawn anew. */
export const refreshEmbeds = StateEffect.define<null>()

const isRefresh = (effect: StateEffect<unknown>) =>
  [refreshEmbeds, forceLivePreviewRefresh, documentParsed].some((kind) => effect.is(kind as StateEffectType<unknown>))

/** What is drawn in the theme's colours is drawn again when they change. */
const themeFollower = ViewPlugin.define((view) => {
  const observer = new MutationObserver(() => view.dispatch({ effects: refreshEmbeds.of(null) }))
  observer.observe(document.documentElement, { attributeFilter: ['class', 'data-theme', 'style'] })
  return { destroy: () => observer.disconnect() }
})

/** At the edge of the range counts as touched. */
export const touches = ({ from, to }: TextRange, range: SelectionRange): boolean => range.from <= to && range.to >= from

/** Shows each embed of one kind in place of its text. */
export function embedLayer<Embed extends TextRange>({ find, draw, isEdited, block }: EmbedLayer<Embed>): Extension {
  function build(state: EditorState): DecorationSet {
    // Otherwise all of the text would be read anew: these carry over what they know of the version before.
    state.field(embedTextField)
    state.field(inlineAnalysisField)
    const showsText = state.field(editorFocusField) && !state.facet(previewModeFacet)
    const { ranges } = state.selection
    const shown = find(state).filter((embed) => !(showsText && ranges.some((range) => isEdited(embed, range))))
    return Decoration.set(
      shown.map((embed) => Decoration.replace({ widget: draw(embed, state), block }).range(embed.from, embed.to)),
    )
  }
  const field = StateField.define<DecorationSet>({
    create: build,
    update(decorations, transaction) {
      const { state, startState, changes, docChanged, selection, reconfigured, effects } = transaction
      if (isLivePreviewHeld(state)) return decorations.map(changes)
      const isStale =
        docChanged ||
        selection !== undefined ||
        reconfigured ||
        state.field(editorFocusField) !== startState.field(editorFocusField) ||
        releasesLivePreviewHold([transaction]) ||
        effects.some(isRefresh)
      return isStale ? build(state) : decorations
    },
    provide: (layer) => EditorView.decorations.from(layer),
  })
  return [syntaxTreeField, inlineAnalysisField, embedTextField, editorFocus, themeFollower, field]
}
