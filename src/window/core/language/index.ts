export { useTranslation } from 'react-i18next'
export {
  activeLanguage,
  applyTextDirection,
  setUiLanguage,
  startTranslations,
  translate,
  translationService,
} from './translation-service.ts'
