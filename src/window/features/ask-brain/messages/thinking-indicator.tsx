import { useEffect, useState } from 'react'
import { formatDuration } from '#core/lib/index.ts'
import { AskBrainOrb } from './orb.tsx'
import styles from './messages.module.css'

/** In milliseconds. After this time, the user may wonder whether an answer will come. */
const LONG_MS = 10_000

function useLongWait(since = Infinity): string | null {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  return now - since < LONG_MS ? null : formatDuration(now - since)
}

export function AskBrainThinkingIndicator({ since }: { since?: number }) {
  const passed = useLongWait(since)
  return (
    <div className={`${styles.answer} ${styles.waiting}`}>
      <AskBrainOrb size={28} thinking />
      <p>
        Thinking
        <span className={styles.dots} aria-hidden>
          <i />
          <i />
          <i />
        </span>
        {passed && (
          <span className={styles.passed} aria-hidden>
            {passed}
          </span>
        )}
      </p>
    </div>
  )
}
