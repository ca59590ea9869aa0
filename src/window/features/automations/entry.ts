import { settingsPages } from '#core/registry/settings-pages.ts'

settingsPages.add({ id: 'automations', load: () => import('./automations.tsx') })
