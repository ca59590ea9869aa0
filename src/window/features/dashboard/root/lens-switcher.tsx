import { useEffect, useRef } from 'react'
import { isNativeMobile } from '#core/platform/index.ts'
import { dashboardLenses } from '#core/registry/views.ts'
import { Icon, TabList } from '#core/ui/index.ts'
import { dashboardController, type DashboardLens } from '#core/workspace/index.ts'
import styles from './header.module.css'

/** The dashboard's tabs; on phones a row that scrolls. */
export function LensSwitcher({ current }: { current: DashboardLens }) {
  const isPhone = isNativeMobile()
  const chosen = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (isPhone) chosen.current?.scrollIntoView({ inline: 'center', block: 'nearest' })
  }, [isPhone, current])
  const tabs = dashboardLenses.entries.filter((lens) => !lens.hasNoTab)
  const hasCurrent = tabs.some(({ id }) => id === current)
  return (
    <TabList
      label={isPhone ? 'Dashboard view' : 'Dashboard lens'}
      className={`segments ${styles.lenses} ${isPhone ? styles.strip : ''}`}
    >
      {tabs.map(({ id, title, icon, badge }, at) => {
        const isCurrent = id === current
        return (
          <button
            key={id}
            ref={isCurrent ? chosen : undefined}
            type="button"
            role="tab"
            aria-selected={isCurrent}
            tabIndex={isCurrent || (!hasCurrent && at === 0) ? 0 : -1}
            data-tip={badge === 'Beta' ? 'Experimental beta' : undefined}
            onClick={() => !isCurrent && dashboardController.setLens(id)}
          >
            <Icon of={icon} />
            <span>{title}</span>
            {badge && !isPhone && <small aria-hidden>{badge}</small>}
          </button>
        )
      })}
    </TabList>
  )
}
