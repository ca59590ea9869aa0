export {
  analyzeBlocks,
  analyzeBlocksIn,
  BlockAnalysis,
  codeBlockAt,
  CodeBlockInfo,
  findCodeBlockForRange,
  type CalloutRange,
  type SetextHeading,
} from './analyze-blocks.ts'
export { drawnBlockAt, findDrawnBlock, isCharacter, stepOver, writeBeside } from './drawn-blocks.ts'
export { editorFocus, editorFocusField } from './editor-focus.ts'
export {
  dimmedSyntax,
  hiddenAfter,
  hiddenBefore,
  hiddenLinePrefix,
  hiddenRange,
  type RevealSide,
} from './hidden-syntax.ts'
export { isLivePreviewHeld, livePreviewHold, mapHeld, releasesLivePreviewHold, setLivePreviewHold } from './hold.ts'
export { keepLeftToRight, leftToRight } from './left-to-right.ts'
export {
  isLineRangeRevealed,
  lineContentFrom,
  rangeTouchesSelection,
  type BlockScanState,
  type LineContext,
  type LineDecorator,
  type OpenCallout,
  type PendingDecoration,
} from './line-context.ts'
export { withoutOverfull } from './overfull-lines.ts'
export { isForControl, PlainWidget, TextWidget } from './plain-widget.ts'
export { forceLivePreviewRefresh, previewModeFacet, strictLineBreaksFacet } from './preview-state.ts'
