import { AskBrainOrb } from './orb.tsx'
import styles from './messages.module.css'

export const AskBrainThinkingIndicator = () => (
  <div className={`${styles.answer} ${styles.waiting}`}>
    <AskBrainOrb size={28} thinking />
    <p>
      Thinking
      <span className={styles.dots} aria-hidden>
        <i />
        <i />
        <i />
      </span>
    </p>
  </div>
)
