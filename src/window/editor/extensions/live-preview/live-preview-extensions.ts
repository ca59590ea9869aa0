import type { Extension } from '@codemirror/state'
import { parseAhead, syntaxTreeField } from '#editor/dialect/index.ts'
import { calloutFoldExtension } from '../callouts/callout-folds.ts'
import { picturesBesideNote } from '../inline/picture-places.ts'
import { renderedLinks } from '../inline/rendered-links.ts'
import { spanDecorations } from '../inline/span-decorations.ts'
import { behindMarks } from './behind-marks.ts'
import { clickIntoBlock } from './click-into-block.ts'
import { hiddenMarksKeymap } from './hidden-marks-keymap.ts'
import { livePreviewHold } from './index.ts'
import { livePreviewPlugin } from './live-preview-plugin.ts'
import { besideTables, tableDecorationsField } from '../tables/index.ts'
import '../note-text.css'

/** Shows a note formatted in the editor that edits its source. */
export const livePreviewExtensions: Extension = [
  livePreviewHold,
  syntaxTreeField,
  parseAhead,
  spanDecorations,
  calloutFoldExtension,
  livePreviewPlugin,
  tableDecorationsField,
  besideTables,
  behindMarks,
  renderedLinks,
  picturesBesideNote,
  hiddenMarksKeymap,
  clickIntoBlock,
]
