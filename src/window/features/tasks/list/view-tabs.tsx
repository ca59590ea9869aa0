import { moveAlong } from '#core/ui/index.ts'
import styles from './view-tabs.module.css'

export interface ViewTab<Id extends string> {
  id: Id
  label: string
  /** Shown when there are any. */
  count?: number
  disabled?: boolean
  title?: string
}

interface ViewTabsProps<Id extends string> {
  tabs: readonly ViewTab<Id>[]
  view: Id
  onChange(view: Id): void
  className?: string
}

/** Choosing a view with the pointer leaves the focus where it is, which may be a field for new tasks. */
export const ViewTabs = <Id extends string>({ tabs, view, onChange, className = '' }: ViewTabsProps<Id>) => (
  <div
    className={`segments ${styles.tabs} ${className}`}
    role="tablist"
    aria-label="Task view"
    onKeyDown={(event) => moveAlong(event)}
  >
    {tabs.map(({ id, label, count = 0, ...rest }) => (
      <button
        key={id}
        type="button"
        role="tab"
        aria-selected={id === view}
        tabIndex={id === view ? 0 : -1}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => onChange(id)}
        {...rest}
      >
        {label} {count > 0 && <span className="number">{count}</span>}
      </button>
    ))}
  </div>
)
