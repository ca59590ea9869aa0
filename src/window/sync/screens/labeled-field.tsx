import type { ReactNode } from 'react'
import { Icon, type IconShape } from '#core/ui/index.ts'
import styles from './screens.module.css'

/** A field under its visible name. The field has its own accessible name. */
export const LabeledField = ({ icon, label, children }: { icon: IconShape; label: string; children: ReactNode }) => (
  <div className={styles.labeled}>
    <span className="caption" aria-hidden>
      <Icon of={icon} />
      {label}
    </span>
    {children}
  </div>
)
