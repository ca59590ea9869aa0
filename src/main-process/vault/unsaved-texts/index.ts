export { registerUnsavedTextHandlers } from './channels.ts'
export { createUnsavedTexts, type UnsavedTexts } from './unsaved-texts.ts'
