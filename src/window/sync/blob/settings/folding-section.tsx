import { type ReactNode, useId } from 'react'
import { Icon, type IconShape } from '#core/ui/index.ts'
import styles from './settings.module.css'

interface FoldingSectionProps {
  /** Other screens can scroll to this id. */
  id?: string
  icon?: IconShape
  title: string
  /** A quiet word beside the title, such as a count. */
  fact?: ReactNode
  isOpen: boolean
  onToggle(isOpen: boolean): void
  children: ReactNode
}

/** A section of the sync settings whose head opens and closes it. */
export function FoldingSection({ id, icon, title, fact, isOpen, onToggle, children }: FoldingSectionProps) {
  const bodyId = useId()
  return (
    <section id={id} className={styles.folding}>
      <button type="button" aria-expanded={isOpen} aria-controls={bodyId} onClick={() => onToggle(!isOpen)}>
        {icon && <Icon of={icon} />}
        <b>{title}</b>
        {fact && <span className={styles.fact}>{fact}</span>}
        <span className={styles.marker} aria-hidden>
          {isOpen ? '▾' : '▸'}
        </span>
      </button>
      {isOpen && (
        <div id={bodyId} className={styles.folded}>
          {children}
        </div>
      )}
    </section>
  )
}
