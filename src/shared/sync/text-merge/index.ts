export { mergeTextThreeWay } from './line-merge.ts'
export { mergeTextBytes } from './merge-text.ts'
export { createTokenTable, type TokenChange, tokenChanges } from './token-changes.ts'
