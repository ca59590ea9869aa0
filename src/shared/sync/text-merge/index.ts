export { mergeText, mergeTextBytes } from './merge-text.ts'
export { createTokenTable, type TokenChange, tokenChanges } from './token-changes.ts'
