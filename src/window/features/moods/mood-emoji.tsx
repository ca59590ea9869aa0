import styles from './mood-emoji.module.css'
import { moodEmojiOf } from './mood-options.ts'

/** Its meaning has to be told beside it. */
export const MoodEmoji = ({ mood }: { mood: number }) => (
  <span className={styles.emoji} aria-hidden>
    {moodEmojiOf(mood)}
  </span>
)
