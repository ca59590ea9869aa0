import { Search } from 'lucide-react'
import type { KeyboardEvent, ReactNode } from 'react'
import { useTranslation } from '#core/language/index.ts'
import { moveAlong, Row, TextField } from '#core/ui/index.ts'
import { PRODUCT_LINKS } from '#shared/product-links.ts'
import { SETTINGS_CATEGORIES } from '#shared/settings/index.ts'
import { automationsEnabled, calendarIntegrationEnabled, SYNC_ENABLED } from '../build-flags.ts'
import { SETTINGS_CATEGORY_ICONS } from './category-icons.ts'
import { DeveloperTools } from './developer-tools.tsx'
import { SettingsFoot } from './settings-foot.tsx'
import { isSettingsCategoryVisible } from './visible-settings.ts'

const hasDocumentation = Boolean(PRODUCT_LINKS.documentation)
const flags = { syncEnabled: SYNC_ENABLED, calendarIntegrationEnabled, automationsEnabled, hasDocumentation }
const categories = SETTINGS_CATEGORIES.filter((category) => isSettingsCategoryVisible(category, flags, 'desktop'))

interface SettingsSidebarProps {
  category: string
  query: string
  isDevMode: boolean
  closeButton: ReactNode
  onQuery(query: string): void
  /** Enter in the search: the results are wanted. */
  onSearched(): void
  onCategory(category: string): void
  onToggleDevMode(): void
  onClose(): void
}

export function SettingsSidebar(props: SettingsSidebarProps) {
  const { category, query, isDevMode, closeButton, onQuery, onSearched, onCategory, onToggleDevMode, onClose } = props
  const { t } = useTranslation('settings')

  /** From the search, the arrow leads to the categories. */
  const press = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key === 'Enter' && !event.nativeEvent.isComposing) onSearched()
    if (event.key !== 'ArrowDown') return
    event.preventDefault()
    event.currentTarget.closest('aside')?.querySelector<HTMLElement>('nav [tabindex="0"]')?.focus()
  }
  return (
    <aside>
      {closeButton && (
        <header>
          <h2>{t('title', 'Settings')}</h2>
          {closeButton}
        </header>
      )}
      <TextField
        data-first
        icon={Search}
        clearable
        label={t('search', 'Search...')}
        placeholder={t('search', 'Search...')}
        value={query}
        onChange={onQuery}
        onKeyDown={press}
      />
      <nav
        role="tablist"
        aria-orientation="vertical"
        aria-label="Categories"
        onKeyDown={(event) => moveAlong(event, { choose: true, upright: true })}
      >
        {categories.map(({ id, label }) => (
          <Row
            key={id}
            role="tab"
            aria-selected={id === category && !query}
            icon={SETTINGS_CATEGORY_ICONS[id]}
            tabIndex={id === category ? 0 : -1}
            onClick={() => onCategory(id)}
          >
            {t(`categories.${id}.label`, label)}
          </Row>
        ))}
      </nav>
      {isDevMode && <DeveloperTools onClose={onClose} />}
      <SettingsFoot isDevMode={isDevMode} onToggleDevMode={onToggleDevMode} />
    </aside>
  )
}
