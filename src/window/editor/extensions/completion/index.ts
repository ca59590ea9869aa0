export { editorAutocomplete } from './editor-autocomplete.ts'
export { smartUrlPaste } from './smart-url-paste.ts'
