import styles from './mood-emoji.module.css'
import { moodEmojiOf } from './mood-options.ts'

/** Shows a mood as an emoji. Screen readers ignore it, so the mood's name has to stand beside it. */
export const MoodEmoji = ({ mood }: { mood: number }) => (
  <span className={styles.emoji} aria-hidden>
    {moodEmojiOf(mood)}
  </span>
)
