import { dateFormat } from '#core/language/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { Button } from '#core/ui/index.ts'
import { AskBrainOrb } from '../messages/orb.tsx'
import { useHasAssistant } from '../use-has-assistant.ts'
import styles from './ask-brain.module.css'

const longWeekday = dateFormat({ weekday: 'long' })

function momentOfDay() {
  const now = new Date()
  const part = now.getHours() < 12 ? 'morning' : now.getHours() < 18 ? 'afternoon' : 'evening'
  return { part, weekday: longWeekday(now) }
}

export function AskBrainWelcome() {
  const hasAssistant = useHasAssistant()
  const { part, weekday } = momentOfDay()
  return (
    <div className={styles.welcome}>
      <AskBrainOrb size={64} />
      <h2>Good {part}.</h2>
      <p>
        It's {weekday} {part}. Want to plan tomorrow, or pick up something you started?
      </p>
      {!hasAssistant && (
        <>
          <p>Answers come from an AI provider of your choice. Until you set one up, nothing leaves this computer.</p>
          <Button onClick={() => sendWindowEvent('open-ai-settings')}>Set up AI</Button>
        </>
      )}
      <p className="hint">
        AI in Yorv is still being improved. Treat answers as a draft and double-check anything important.
      </p>
    </div>
  )
}
