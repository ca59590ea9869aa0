import { EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { vaultTree } from '#core/workspace/index.ts'
import { shownNote } from '../../extensions/inline/picture-places.ts'
import { linkResolver } from '../../extensions/links-and-menus/link-resolver.ts'
import { forceLivePreviewRefresh, previewModeFacet } from '../../extensions/live-preview/index.ts'
import { livePreviewExtensions } from '../../extensions/live-preview/live-preview-extensions.ts'
import { editorSyntaxColors, lineDirectionPlugin, markdownLanguageSupport } from '../../extensions/setup/index.ts'
import { dueBadgeExtension } from '../../extensions/tasks/due-badges.ts'
import { attachmentEmbeds } from '../attachments/index.ts'
import { diagrams } from '../diagrams/index.ts'
import { drawingEmbeds } from '../drawings/index.ts'
import { embeddedNames } from './embedded-names.ts'
import { noteOpener } from './note-opener.ts'

const shown = [
  markdownLanguageSupport(),
  editorSyntaxColors,
  livePreviewExtensions,
  dueBadgeExtension,
  attachmentEmbeds,
  diagrams,
  drawingEmbeds(() => null),
  embeddedNames,
  previewModeFacet.of(true),
  EditorState.readOnly.of(true),
  EditorView.editable.of(false),
  EditorState.changeFilter.of(() => false),
  EditorView.lineWrapping,
  EditorView.perLineTextDirection.of(true),
  lineDirectionPlugin,
  EditorView.editorAttributes.of({ class: 'cm-shown-text' }),
]

export interface ShownText {
  view: EditorView
  replace(text: string): void
  destroy(): void
}

/** A part of another note inside an editor: formatted as there, and nobody can write in it. */
export function showText(
  parent: HTMLElement,
  { path, text, label }: { path: string; text: string; label: string },
  outer: EditorView,
): ShownText {
  const view = new EditorView({
    parent,
    doc: text,
    extensions: [
      shown,
      shownNote.of(() => path),
      linkResolver.of((target, notePath = path) => outer.state.facet(linkResolver)(target, notePath)),
      noteOpener.of(outer.state.facet(noteOpener)),
      EditorView.contentAttributes.of({ 'aria-label': label, tabindex: '0' }),
    ],
  })
  // Links to notes that appeared or vanished look different.
  const stop = vaultTree.subscribe(() => view.dispatch({ effects: forceLivePreviewRefresh.of(null) }))
  return {
    view,
    replace(next) {
      if (next === view.state.doc.toString()) return
      view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: next }, filter: false })
    },
    destroy() {
      stop()
      view.destroy()
    },
  }
}
