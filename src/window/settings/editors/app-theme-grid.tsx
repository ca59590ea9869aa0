import { Check } from 'lucide-react'
import type { CSSProperties } from 'react'
import { Badge, Icon, moveAlong } from '#core/ui/index.ts'
import { APP_THEMES, type AppThemeDefinition } from '#shared/settings/index.ts'
import './app-theme-grid.css'

const modesOf = ({ fixedColorMode }: AppThemeDefinition) =>
  fixedColorMode === undefined ? 'Light + Dark' : fixedColorMode === 'light' ? 'Light' : 'Dark'

/**
 * Shows a small picture for each theme. The arrow keys only move the focus, since choosing a theme may replace the
 * user's own colours.
 */
export const AppThemeGrid = ({ value, onChange }: { value: string; onChange(id: string): void }) => (
  <div className="theme-grid" role="radiogroup" aria-label="App theme" onKeyDown={(event) => moveAlong(event)}>
    {APP_THEMES.map((theme: AppThemeDefinition) => {
      const chosen = theme.id === value
      const [a, b, c, d] = theme.swatches
      return (
        <button
          key={theme.id}
          type="button"
          role="radio"
          aria-checked={chosen}
          tabIndex={chosen ? 0 : -1}
          className="theme-tile"
          onClick={() => onChange(theme.id)}
        >
          <span className="strip" style={{ '--a': a, '--b': b, '--c': c, '--d': d } as CSSProperties}>
            <i />
            <i />
          </span>
          <span className="name">
            {theme.label}
            {theme.legacy && <Badge>Legacy</Badge>}
            {chosen && <Icon of={Check} />}
          </span>
          <small>{modesOf(theme)}</small>
        </button>
      )
    })}
  </div>
)
