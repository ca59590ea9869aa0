import { Check, ChevronDown } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import {
  DEFAULT_SEARCH_FILTER,
  isSearchFilterActive,
  LIFECYCLE_LENS_OPTIONS,
  SEARCH_LENS_LABELS,
  SEARCH_TIME_LABELS,
  SEARCH_TIME_OPTIONS,
  type SearchFilter,
} from '#core/search/index.ts'
import { Icon, moveAlong, Popover } from '#core/ui/index.ts'
import styles from './search-filter-bar.module.css'

interface SearchFilterMenuItemProps {
  label: string
  title: string
  selected: boolean
  onClick(): void
}

export const SearchFilterMenuItem = ({ label, title, selected, onClick }: SearchFilterMenuItemProps) => (
  <button
    type="button"
    role="menuitemradio"
    aria-checked={selected}
    className="menu-item"
    title={title}
    onClick={onClick}
  >
    {label}
    {selected && <Icon of={Check} className="end" />}
  </button>
)

interface SearchFilterMenuProps {
  id: string
  label: string
  width: number
  items: readonly SearchFilterMenuItemProps[]
  /** More entries at its foot. */
  children?: ReactNode
}

export const SearchFilterMenu = ({ id, label, width, items, children }: SearchFilterMenuProps) => (
  <div
    id={id}
    role="menu"
    aria-label={label}
    className={styles.menu}
    style={{ width }}
    onKeyDown={(event) => moveAlong(event, { upright: true })}
  >
    <div className="caption" aria-hidden>
      {label}
    </div>
    {items.map((item) => (
      <SearchFilterMenuItem key={item.label} {...item} />
    ))}
    {children}
  </div>
)

interface SearchFilterBarProps {
  filters: SearchFilter
  onChange(filters: SearchFilter): void
  /** After a choice, when the user goes on typing. */
  onDone?(): void
  compact?: boolean
  className?: string
}

/** The state of the notes and the time of their last change that a search is about. */
export function SearchFilterBar({ filters, onChange, onDone, compact, className = '' }: SearchFilterBarProps) {
  const [open, setOpen] = useState<{ menu: 'lens' | 'time'; opener: HTMLElement } | null>(null)
  const choose = (next: SearchFilter) => {
    onChange(next)
    onDone?.()
    setOpen(null)
  }
  const basis = filters.field === 'created' ? 'Created' : 'Edited'
  const time = SEARCH_TIME_LABELS[filters.time]

  const menuButton = (menu: 'lens' | 'time', name: string, text: string, isActive: boolean) => (
    <button
      type="button"
      className="chip"
      aria-label={name}
      aria-haspopup="menu"
      aria-expanded={open?.menu === menu}
      data-active={isActive}
      onClick={({ currentTarget: opener }) => setOpen(open?.menu === menu ? null : { menu, opener })}
    >
      {text}
      <Icon of={ChevronDown} />
    </button>
  )
  return (
    <div className={`${styles.bar} ${compact ? styles.compact : ''} ${className}`}>
      {menuButton(
        'lens',
        `Lens: ${SEARCH_LENS_LABELS[filters.lens]}`,
        SEARCH_LENS_LABELS[filters.lens],
        filters.lens !== 'all',
      )}
      {menuButton('time', `Time: ${basis}, ${time}`, `${basis} · ${time}`, filters.time !== 'any')}
      {isSearchFilterActive(filters) && (
        <button
          type="button"
          className={styles.clear}
          title="Clear filters"
          aria-label="Clear filters"
          onClick={() => choose({ ...DEFAULT_SEARCH_FILTER })}
        >
          Clear
        </button>
      )}
      {open && (
        <Popover
          key={open.menu}
          opener={open.opener}
          label={open.menu === 'lens' ? 'Lens' : 'Time'}
          className={styles.popover}
          onClose={() => setOpen(null)}
        >
          {open.menu === 'lens' ? (
            <SearchFilterMenu
              id="search-lens"
              label="Lens"
              width={168}
              items={LIFECYCLE_LENS_OPTIONS.map(({ value, label, title }) => ({
                label,
                title,
                selected: value === filters.lens,
                onClick: () => choose({ ...filters, lens: value }),
              }))}
            />
          ) : (
            <SearchFilterMenu
              id="search-time"
              label="Time"
              width={184}
              items={SEARCH_TIME_OPTIONS.map(({ value, label, title }) => ({
                label,
                title,
                selected: value === filters.time,
                onClick: () => choose({ ...filters, time: value }),
              }))}
            >
              <hr />
              <button
                type="button"
                role="menuitem"
                className="menu-item"
                aria-label={`Date basis: ${basis}`}
                onClick={() => onChange({ ...filters, field: filters.field === 'created' ? 'modified' : 'created' })}
              >
                Date basis
                <span className="hint end">{basis}</span>
              </button>
            </SearchFilterMenu>
          )}
        </Popover>
      )}
    </div>
  )
}
