import { useClock } from '#core/lib/index.ts'
import { notesController } from '#core/notes/index.ts'
import { runCommand } from '#core/registry/commands.ts'
import { appStore } from '#core/workspace/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { MoodCheckin } from './mood-checkin.tsx'
import { RecentReflections } from './recent-reflections.tsx'
import styles from './reflect.module.css'
import { ReflectionPromptCard } from './reflection-prompt-card.tsx'
import { useReflectHistory } from './use-reflect-history.ts'
import { DiaryWeekStrip, WeeklyMoodSummary } from './week-cards.tsx'

const openDailyNote = () => void runCommand('open-daily-note', 'menu')

/** Today's mood, a question, and a look back on the week. */
export default function ReflectLens() {
  const vaultPath = appStore((state) => state.vaultPath)
  const today = useClock(todayDateString)
  const { moods, reflections, version } = useReflectHistory(vaultPath)
  if (!vaultPath) return null
  return (
    <div className={styles.reflect}>
      <MoodCheckin key={today} onOpenDailyNote={openDailyNote} />
      <ReflectionPromptCard
        key={vaultPath}
        vaultPath={vaultPath}
        today={today}
        version={version}
        onOpenDailyNote={openDailyNote}
      />
      <DiaryWeekStrip
        entries={moods}
        today={today}
        onOpenEntry={({ path }) => notesController.open(path, 'read', false, 'dashboard_v2_diary')}
      />
      <WeeklyMoodSummary entries={moods} today={today} />
      <RecentReflections entries={reflections} />
    </div>
  )
}
