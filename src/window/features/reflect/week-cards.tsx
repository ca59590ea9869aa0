import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import { weekDates, weekStartDate } from '#core/planner/index.ts'
import { Button, Card, SectionHead } from '#core/ui/index.ts'
import { dashboardController, navigationController } from '#core/workspace/index.ts'
import { moodHueOf } from '#features/moods/index.ts'
import { weekOfMoods } from './reflect-figures.ts'
import styles from './reflect.module.css'

const INITIALS = ['M', 'T', 'W', 'T', 'F', 'S', 'S']

interface DiaryWeekStripProps {
  entries: readonly DailyNoteEntry[]
  today: string
  onOpenEntry(entry: DailyNoteEntry): void
}

/** The moods of this week, from Monday to Sunday. */
export function DiaryWeekStrip({ entries, today, onOpenEntry }: DiaryWeekStripProps) {
  return (
    <Card className={styles.week} role="group" aria-label="This week">
      {weekDates(weekStartDate(today, 'monday')).map((date, at) => {
        const entry = date > today ? undefined : entries.find((other) => other.date === date)
        const isToday = date === today ? 'date' : undefined
        if (entry)
          return (
            <button
              key={date}
              type="button"
              aria-current={isToday}
              data-tip={entry.dateLabel}
              style={moodHueOf(entry.mood)}
              onClick={() => onOpenEntry(entry)}
            >
              <span className="hidden">{entry.dateLabel}</span>
              <b aria-hidden>{INITIALS[at]}</b>
              <i />
              <small>{entry.mood}/5</small>
            </button>
          )
        return (
          <span key={date} aria-current={isToday} data-future={date > today || undefined}>
            <b>{INITIALS[at]}</b>
            <i />
            <small>{date > today ? '·' : '—'}</small>
          </span>
        )
      })}
    </Card>
  )
}

function openMoodHistory() {
  dashboardController.moodHistoryOpened()
  navigationController.setCurrentView('mood-history')
}

const signed = (change: number) => `${change > 0 ? '+' : ''}${change.toFixed(1)}`

export function WeeklyMoodSummary({ entries, today }: Pick<DiaryWeekStripProps, 'entries' | 'today'>) {
  const week = weekOfMoods(entries, today)
  if (!week)
    return (
      <Card className={styles.summary}>
        <b>No moods logged this week.</b>
        <p>Tap a mood above to start the streak.</p>
      </Card>
    )
  const { average, change, count, level, label } = week
  return (
    <Card className={styles.summary} style={moodHueOf(level)}>
      <SectionHead title="Your week">
        <Button kind="plain" onClick={openMoodHistory}>
          Open mood history <span className="arrow">→</span>
        </Button>
      </SectionHead>
      <p className={styles.mostly}>
        mostly <em>{label}</em>
        <span className="number">
          {average.toFixed(1)}
          <small>/5</small>
        </span>
      </p>
      <p>
        {count} of 7 days logged{change !== 0 && ` · ${signed(change)} vs last week`}
      </p>
    </Card>
  )
}
