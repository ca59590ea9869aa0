import { CircleCheck, PenLine, Plus } from 'lucide-react'
import type { ReactNode } from 'react'
import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import { Badge, Button, Icon, IconButton } from '#core/ui/index.ts'
import { isMoodLevel, MoodEmoji } from '#features/moods/index.ts'
import { shortMonthOf, type DiaryDay } from './diary-week.ts'
import { plainPreview } from './plain-preview.ts'
import styles from './diary.module.css'

export const DiaryDayRow = ({ day, children }: { day: DiaryDay; children: ReactNode }) => (
  <li className={`${styles.row} ${day.isToday ? styles.today : ''}`}>
    <div className={styles.date}>
      <b className="number">{day.dayNum}</b>
      <small>{shortMonthOf(day.iso)}</small>
    </div>
    {children}
  </li>
)

export const MoodMark = ({ entry: { mood, moodLabel } }: { entry: DailyNoteEntry }) =>
  isMoodLevel(mood) && (
    <span role="img" aria-label={`Mood: ${moodLabel || mood}`} data-tip={`Mood: ${moodLabel || mood}`}>
      <MoodEmoji mood={mood} />
    </span>
  )

/** How long a note is, and how far its checklist has got. */
export const NoteCounts = ({ entry: { wordCount, checklistTotal, checklistDone } }: { entry: DailyNoteEntry }) => (
  <span className={`${styles.counts} number`}>
    <span>{wordCount} words</span>
    {checklistTotal > 0 && (
      <span>
        <Icon of={CircleCheck} />
        {checklistDone}/{checklistTotal}
      </span>
    )}
  </span>
)

interface DiaryEntryCardProps {
  day: DiaryDay & { entry: DailyNoteEntry }
  onOpen(): void
  onOpenEditor(): void
}

export const DiaryEntryCard = ({ day, onOpen, onOpenEditor }: DiaryEntryCardProps) => (
  <div className={`${styles.card} near-here`}>
    {/* Covers the whole card, beside whose own button it must not lie around. */}
    <button type="button" className={styles.cover} aria-label={`Open ${day.dayName}`} onClick={onOpen} />
    <div className={styles.line}>
      <MoodMark entry={day.entry} />
      <b>{day.dayName}</b>
      {day.isToday && <Badge accent>Today</Badge>}
      <NoteCounts entry={day.entry} />
      <IconButton icon={PenLine} label="Open in editor" className="near" onClick={onOpenEditor} />
    </div>
    {day.entry.preview && <p>{plainPreview(day.entry.preview)}</p>}
  </div>
)

/** Nothing of a protected note is known but its day. */
export const DiaryLockedDay = ({ day, onOpen }: { day: DiaryDay; onOpen(): void }) => (
  <div className={styles.empty}>
    <span>{day.dayName}</span>
    {day.isToday && <Badge accent>Today</Badge>}
    <Badge>Protected</Badge>
    <Button kind="plain" aria-label={`Open ${day.dayName}`} onClick={onOpen}>
      Open
    </Button>
  </div>
)

export const DiaryEmptyDay = ({ day, onCreate }: { day: DiaryDay; onCreate(): void }) => (
  <div className={`${styles.empty} near-here`}>
    <span>{day.dayName}</span>
    {day.isToday && <Badge accent>Today</Badge>}
    <Button kind="plain" icon={Plus} aria-label={`Create ${day.dayName}`} onClick={onCreate}>
      Create
    </Button>
  </div>
)
