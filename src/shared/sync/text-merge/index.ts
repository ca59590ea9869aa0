export { computeLineHunks, mergeTextThreeWay, type TextHunk } from './line-merge.ts'
export { mergeText, mergeTextBytes } from './merge-text.ts'
export { createTokenTable, type TokenChange, tokenChanges } from './token-changes.ts'
