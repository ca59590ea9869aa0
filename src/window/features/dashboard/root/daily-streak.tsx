import { Flame } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { dailyNotesByDate, dailyStreakCounter, protectedDailyNotes } from '#core/daily-notes/index.ts'
import { runCommand } from '#core/registry/commands.ts'
import { settingsStore } from '#core/settings/index.ts'
import { Button } from '#core/ui/index.ts'
import { appStore, dashboardController } from '#core/workspace/index.ts'
import { localDateKey } from '#shared/paths/index.ts'
import { streakMessage } from './greeting.ts'
import styles from './header.module.css'

/** How many days in a row have a daily note. A press opens today's. */
export function DailyStreak({ now }: { now: Date }) {
  const days = appStore(dailyNotesByDate)
  const locked = appStore(protectedDailyNotes)
  // Folder and format of the daily notes.
  settingsStore(dailyNotesByDate)
  const hasNotes = appStore((state) => state.vaultPath !== null && state.notes.length > 0)
  const streak = dailyStreakCounter.currentStreak(new Set([...days.keys(), ...locked.keys()]), localDateKey(now))
  const reportView = useEffectEvent(() => dashboardController.streakViewed(streak))
  useEffect(() => {
    if (hasNotes) reportView()
  }, [hasNotes])
  const message = streakMessage(streak)
  return (
    <Button
      kind="plain"
      className={`${styles.streak} ${streak ? styles.alive : ''}`}
      icon={Flame}
      aria-label={`${message}. Open today's log`}
      data-tip={message}
      onClick={() => {
        dashboardController.streakClicked(streak)
        void runCommand('open-daily-note', 'menu')
      }}
    >
      {streak > 0 && <span className="number">{streak}</span>}
    </Button>
  )
}
