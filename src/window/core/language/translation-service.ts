import { createInstance, type TOptions } from 'i18next'
import { initReactI18next } from 'react-i18next'
import {
  isLanguage,
  languageOfTag,
  textDirection,
  withPluralForms,
  type Language,
  type TextTable,
} from '#shared/language'
import { texts as english } from './tables/en/index.ts'

/** English is always there, since it fills the gaps of the others; they load when they are chosen. */
const tables: Record<Exclude<Language, 'en'>, () => Promise<{ texts: Record<string, TextTable> }>> = {
  fr: () => import('./tables/fr/index.ts'),
  es: () => import('./tables/es/index.ts'),
  ar: () => import('./tables/ar/index.ts'),
}

/** The user's own choice; absent while the interface follows the system. */
const LANGUAGE_KEY = 'yorv-language'

export const translationService = createInstance()

void translationService.use(initReactI18next).init({
  lng: 'en',
  fallbackLng: 'en',
  ns: Object.keys(english),
  defaultNS: 'common',
  resources: { en: english },
  interpolation: { escapeValue: false },
  react: { useSuspense: false },
  initAsync: false,
})

/** A text by its full name, such as "common:daysAgo". Screens use `useTranslation` with their namespace. */
export const translate = (key: string, options: TOptions = {}): string => translationService.t(key, options)

export const activeLanguage = (): Language =>
  isLanguage(translationService.language) ? translationService.language : 'en'

function applyTextDirection(language: Language): void {
  document.documentElement.dir = textDirection(language)
  document.documentElement.lang = language
}

let wanted: Language = 'en'

async function switchTo(language: Language): Promise<void> {
  wanted = language
  if (language !== 'en' && !translationService.hasResourceBundle(language, 'common')) {
    const { texts } = await tables[language]()
    for (const [namespace, table] of Object.entries(texts)) {
      translationService.addResourceBundle(language, namespace, withPluralForms(table, language))
    }
  }
  // Another language may have been chosen while the tables were on their way.
  if (wanted === language) await translationService.changeLanguage(language)
}

/**
 * Shows the interface in the chosen language. For "auto", this is the language of the system. Returns the language that
 * is now used.
 */
export async function setUiLanguage(choice: string): Promise<Language> {
  try {
    if (choice === 'auto') localStorage.removeItem(LANGUAGE_KEY)
    else localStorage.setItem(LANGUAGE_KEY, choice)
  } catch {
    // If this fails, only the first moments of the next start are in another language.
  }
  return show(choice)
}

/** The first language of a window, before its settings are there. */
export function startTranslations(): Promise<Language> {
  let choice = 'auto'
  try {
    choice = localStorage.getItem(LANGUAGE_KEY) ?? 'auto'
  } catch {
    // The choice could not be read, so this uses the default.
  }
  return show(choice)
}

async function show(choice: string): Promise<Language> {
  try {
    await switchTo(languageOfTag(choice === 'auto' ? navigator.language : choice))
  } catch (error) {
    console.error('[Language] Failed to load the texts:', error)
  }
  applyTextDirection(activeLanguage())
  return activeLanguage()
}
