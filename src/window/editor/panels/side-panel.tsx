import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Badge, IconButton } from '#core/ui/index.ts'
import styles from './panels.module.css'

interface SidePanelProps {
  title: string
  count?: number
  testId?: string
  className?: string
  onClose(): void
  children: ReactNode
}

export const SidePanel = ({ title, count = 0, testId, className = '', onClose, children }: SidePanelProps) => (
  <section className={`${styles.panel} ${className}`} aria-label={title} data-testid={testId}>
    <header>
      <h2>{title}</h2>
      {count > 0 && <Badge>{count}</Badge>}
      <IconButton icon={X} label={`Close ${title}`} onClick={onClose} />
    </header>
    {children}
  </section>
)

export const NothingFound = ({ title, children }: { title: string; children: ReactNode }) => (
  <p className={styles.nothing}>
    {title}
    <small>{children}</small>
  </p>
)
