import { mainTexts as main } from '#shared/language/main-texts/ar.ts'
import { dashboard } from './dashboard.ts'
import { common, editor, sidebar } from './general.ts'
import { settings } from './settings.ts'

export const texts = { common, sidebar, dashboard, editor, main, settings }
