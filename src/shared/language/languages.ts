import type { TextTable } from './text-table.ts'

/** The languages of the interface. English fills the gaps of the others. */
export const LANGUAGES = ['en', 'fr', 'es', 'ar'] as const

export type Language = (typeof LANGUAGES)[number]

export const isLanguage = (value: unknown): value is Language => LANGUAGES.some((language) => language === value)

export const textDirection = (language: Language): 'ltr' | 'rtl' => (language === 'ar' ? 'rtl' : 'ltr')

/** The interface language for a system's language tag, such as "fr-CA". */
export function languageOfTag(tag: string | null | undefined): Language {
  const primary = tag?.split(/[-_.]/)[0]?.toLowerCase()
  return isLanguage(primary) ? primary : 'en'
}

/**
 * The table with every plural form of its language. The tables know one thing and several; Arabic also tells none,
 * two, few and many apart, French and Spanish millions. Without these forms a count would show in English.
 */
export function withPluralForms(table: TextTable, language: Language): TextTable {
  const forms = new Intl.PluralRules(language).resolvedOptions().pluralCategories
  const complete: Record<string, string | TextTable> = {}
  for (const [key, text] of Object.entries(table)) {
    complete[key] = typeof text === 'string' ? text : withPluralForms(text, language)
    if (!key.endsWith('_other')) continue
    const base = key.slice(0, -'other'.length)
    for (const form of forms) if (!Object.hasOwn(table, base + form)) complete[base + form] = text
  }
  return complete
}
