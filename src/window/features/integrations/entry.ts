import { settingsPages } from '#core/registry/settings-pages.ts'

settingsPages.add({ id: 'integrations', load: () => import('./integrations-settings.tsx') })
