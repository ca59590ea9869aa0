export { isLanguage, languageOfTag, LANGUAGES, textDirection, withPluralForms, type Language } from './languages.ts'
export type { TextTable } from './text-table.ts'
