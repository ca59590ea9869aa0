import type { CSSProperties, ReactNode } from 'react'
import styles from './report.module.css'

interface TopicBarProps {
  tag: string
  noteCount: number
  /** The number of the topic with the longest bar. */
  largest: number
  children?: ReactNode
}

export const TopicBar = ({ tag, noteCount, largest, children }: TopicBarProps) => (
  <li className={styles.topic}>
    <span className="cut">#{tag}</span>
    <div>
      <span className="number">
        {noteCount} {noteCount === 1 ? 'note' : 'notes'}
      </span>
      <div className="progress">
        <i style={{ '--part': `${(noteCount / largest) * 100}%` } as CSSProperties} />
      </div>
    </div>
    {children}
  </li>
)
