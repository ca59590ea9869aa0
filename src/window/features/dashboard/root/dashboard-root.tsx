import { useEffect, useState } from 'react'
import { isNativeMobile } from '#core/platform/index.ts'
import { dashboardLenses } from '#core/registry/views.ts'
import { appStore, dashboardController, type DashboardLens } from '#core/workspace/index.ts'
import { DashboardCoverControls } from '../cover/cover-controls.tsx'
import { DashboardCover } from '../cover/dashboard-cover.tsx'
import { DashboardGreeting } from './dashboard-greeting.tsx'
import styles from './dashboard-root.module.css'

/** In milliseconds, the length of the closing animation. */
const LEAVE_MS = 180

/** The old lens fades out before the new one is rendered. */
function useShownLens(lens: DashboardLens): { shown: DashboardLens; isLeaving: boolean } {
  const [shown, setShown] = useState(lens)
  const isLeaving = shown !== lens
  useEffect(() => {
    if (!isLeaving) return
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
    const timer = setTimeout(() => setShown(lens), isCalm ? 0 : LEAVE_MS)
    return () => clearTimeout(timer)
  }, [isLeaving, lens])
  return { shown, isLeaving }
}

/** What the main area shows while no note is open. */
export default function DashboardRoot() {
  const stored = appStore((state) => state.dashboardLens)
  const lens = dashboardLenses.find(stored) ? stored : 'today'
  const { shown, isLeaving } = useShownLens(lens)
  useEffect(() => dashboardController.viewed(lens, { mobile: isNativeMobile() }), [lens])
  const { View, title } = dashboardLenses.find(shown)!
  return (
    <div className={styles.dashboard}>
      <DashboardCover />
      <div className={styles.scroll}>
        <DashboardCoverControls />
        <div className={styles.inner}>
          <DashboardGreeting lens={lens} />
          <section key={shown} aria-label={title} className={`${styles.lens} ${isLeaving ? styles.leaving : ''}`}>
            <View />
          </section>
        </div>
      </div>
    </div>
  )
}
