export { dateFormat } from './date-format.ts'
export { useTranslation } from 'react-i18next'
export { activeLanguage, setUiLanguage, startTranslations, translate } from './translation-service.ts'
