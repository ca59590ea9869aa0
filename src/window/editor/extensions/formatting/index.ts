export { fencedCodeAutoClose } from './fenced-code-auto-close.ts'
export { formatKeymap, moveLineKeymap } from './keymaps.ts'
export {
  breaksBeforeBlock,
  insertHorizontalRule,
  isUnderText,
  headingRange,
  setHeadingLevel,
  toggleLinePrefix,
  wrapSelectionInCodeFence,
} from './line-commands.ts'
export { insertMarkdownLink, wrapSelectionInWikilink } from './link-commands.ts'
export { selectedLineNumbers } from './selected-lines.ts'
export { toggleInlineMarker, type InlineMarker } from './toggle-inline-marker.ts'
