import { createInstance } from 'i18next'
import { isLanguage, withPluralForms, type Language } from '#shared/language'
import { mainTexts as ar } from '#shared/language/main-texts/ar.ts'
import { mainTexts as en } from '#shared/language/main-texts/en.ts'
import { mainTexts as es } from '#shared/language/main-texts/es.ts'
import { mainTexts as fr } from '#shared/language/main-texts/fr.ts'

export interface MainTranslator {
  /** A text of menus or notifications, such as "tray.openYorv", in the current language. */
  translate(key: string, values?: Record<string, string | number>): string
  /** An unknown code changes nothing. */
  setLanguage(code: unknown): void
}

export function createMainTranslator(language: Language = 'en'): MainTranslator {
  const texts = createInstance()
  void texts.init({
    lng: language,
    fallbackLng: 'en',
    defaultNS: 'main',
    resources: {
      en: { main: en },
      fr: { main: withPluralForms(fr, 'fr') },
      es: { main: withPluralForms(es, 'es') },
      ar: { main: withPluralForms(ar, 'ar') },
    },
    interpolation: { escapeValue: false },
    initAsync: false,
  })
  return {
    translate: (key, values) => texts.t(key, values ?? {}),
    setLanguage(code) {
      if (isLanguage(code)) void texts.changeLanguage(code)
    },
  }
}
