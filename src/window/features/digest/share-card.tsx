import type { SignatureStat } from '#shared/channels/digest.ts'
import styles from './share-card.module.css'

const MOST_TOPICS = 3

export interface ShareCardProps {
  title: string
  fact: string
  figures: readonly { label: string; value: string | number }[]
  /** The largest first. */
  topics: readonly { tag: string }[]
  stat: SignatureStat
  isLight?: boolean
}

/** A summary to show to others. Its colours are its own, not the theme's. */
export const ShareCard = ({ title, fact, figures, topics, stat, isLight }: ShareCardProps) => (
  <div className={`${styles.card} ${isLight ? styles.light : ''}`}>
    <h2>{title}</h2>
    <p className={styles.fact}>{fact}</p>
    <dl>
      {figures.map(({ label, value }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
    {topics.length > 0 && (
      <>
        <h3>Top Topics</h3>
        <ul>
          {topics.slice(0, MOST_TOPICS).map(({ tag }) => (
            <li key={tag}>#{tag}</li>
          ))}
        </ul>
      </>
    )}
    <div className={styles.stat}>
      <b>{stat.value}</b>
      <span>{stat.description}</span>
    </div>
    <footer>powered by yorv</footer>
  </div>
)
