import type { Extension } from '@codemirror/state'
import type { KnownNames } from '#core/note-files/note-names.ts'
import { parseAhead, syntaxTreeField } from '#editor/dialect/index.ts'
import { calloutFoldExtension } from '../callouts/callout-folds.ts'
import { renderedLinks } from '../inline/rendered-links.ts'
import { spanDecorations } from '../inline/span-decorations.ts'
import { hiddenMarksKeymap } from './hidden-marks-keymap.ts'
import { livePreviewHold } from './index.ts'
import { livePreviewPlugin } from './live-preview-plugin.ts'
import { besideTables, tableDecorationsField } from '../tables/index.ts'
import '../note-text.css'

/**
 * Shows a note formatted in the editor that edits its source. The names of the vault's notes, lower-cased and without
 * their ending, tell which links lead somewhere.
 */
export const livePreviewExtensions = (noteNames?: () => KnownNames | undefined): Extension => [
  livePreviewHold,
  syntaxTreeField,
  parseAhead,
  spanDecorations,
  calloutFoldExtension,
  livePreviewPlugin(noteNames),
  tableDecorationsField,
  besideTables,
  renderedLinks,
  hiddenMarksKeymap,
]

export const defaultLivePreviewExtensions: Extension = livePreviewExtensions()
