import { BookOpen, CalendarDays, ChevronLeft, ChevronRight, Flame, Lightbulb, List, Search, X } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import {
  dailyNotesController,
  dailyStreakCounter,
  protectedDailyNotes,
  type DailyNoteEntry,
} from '#core/daily-notes/index.ts'
import { useClock } from '#core/lib/index.ts'
import { runCommand } from '#core/registry/commands.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { Button, Icon, IconButton, TextField, ViewHeader } from '#core/ui/index.ts'
import { addDaysToDate, daysBetween, todayDateString } from '#shared/paths/index.ts'
import { useDailyNoteEntries } from '#features/daily-notes/index.ts'
import { DiaryCalendar } from './day-panel.tsx'
import { DiaryDayRow, DiaryEmptyDay, DiaryEntryCard, DiaryLockedDay } from './day-rows.tsx'
import { DiaryMatches } from './diary-matches.tsx'
import { formatWeekRange, mondayOf, weekDays, type DiaryDay } from './diary-week.ts'
import styles from './diary.module.css'
import { tipNumber, tipOf } from './journaling-tips.ts'

/** Returns one note for each day. If there are several, the note wins that is named only by its date. */
function entriesByDate(entries: readonly DailyNoteEntry[]): Map<string, DailyNoteEntry> {
  const found = new Map<string, DailyNoteEntry>()
  for (const entry of entries) {
    const known = found.get(entry.date)
    if (!known || entry.filename.length < known.filename.length) found.set(entry.date, entry)
  }
  return found
}

const days = (count: number) => `${count} ${count === 1 ? 'day' : 'days'}`

/** The number of days from today, however long they are. */
const offsetOf = ({ iso }: DiaryDay) => daysBetween(todayDateString(), iso)

function Tip() {
  const [day] = useState(tipNumber)
  const [isDismissed, setDismissed] = useState(() => uiController.isDiaryTipDismissed(day))
  if (isDismissed) return null
  function dismiss() {
    uiController.dismissDiaryTip(day)
    setDismissed(true)
  }
  return (
    <aside className={styles.tip}>
      <Icon of={Lightbulb} />
      <p>{tipOf(day)}</p>
      <IconButton small icon={X} label="Dismiss tip" onClick={dismiss} />
    </aside>
  )
}

export default function Diary() {
  const entries = useDailyNoteEntries('Diary', true)
  const locked = appStore(protectedDailyNotes)
  const todayKey = useClock(todayDateString)
  const thisMonday = mondayOf(todayKey)
  /** The Monday of the week to which the user has turned. Without one, the diary goes on to the next week by itself. */
  const [turnedTo, setTurnedTo] = useState<string | null>(null)
  const monday = turnedTo ?? thisMonday
  const [travel, setTravel] = useState<'back' | 'forth' | undefined>()
  const [mode, setMode] = useState<'list' | 'calendar'>('list')
  const [selected, setSelected] = useState<string | null>(null)
  const [search, setSearch] = useState('')
  const wanted = useDeferredValue(search).trim()

  const byDate = useMemo(() => entriesByDate(entries ?? []), [entries])
  const streak = useMemo(
    () => dailyStreakCounter.currentStreak(new Set([...byDate.keys(), ...locked.keys()]), todayKey),
    [byDate, locked, todayKey],
  )
  const week = useMemo(() => weekDays(monday, todayKey, byDate, locked), [monday, todayKey, byDate, locked])
  const inWeek = week.filter(({ entry, lockedPath }) => entry ?? lockedPath).length

  function turn(weeks: number) {
    setTravel(weeks < 0 ? 'back' : 'forth')
    const next = addDaysToDate(monday, weeks * 7)
    setTurnedTo(next === thisMonday ? null : next)
  }

  function showToday() {
    setTravel(monday === thisMonday ? undefined : monday > thisMonday ? 'back' : 'forth')
    setTurnedTo(null)
    setSelected(todayKey)
  }

  async function create(day: DiaryDay) {
    const result = await dailyNotesController.createFromDiary(offsetOf(day))
    if (!result.success) uiController.showToast(`Could not open the daily note: ${result.error}`, 'error')
  }

  const list = (
    <ul className={styles.days}>
      {week.map((day) => {
        const { entry, lockedPath } = day
        const open = () => entry && dailyNotesController.openFromDiary(entry.path)
        return (
          <DiaryDayRow key={day.iso} day={day}>
            {entry ? (
              <DiaryEntryCard day={{ ...day, entry }} onOpen={open} onOpenEditor={open} />
            ) : lockedPath ? (
              <DiaryLockedDay day={day} onOpen={() => dailyNotesController.openFromDiary(lockedPath)} />
            ) : (
              <DiaryEmptyDay day={day} onCreate={() => void create(day)} />
            )}
          </DiaryDayRow>
        )
      })}
    </ul>
  )

  return (
    <div className={styles.page}>
      <ViewHeader title="Diary" icon={BookOpen} />
      <div className={styles.fixed}>
        <div className={styles.head}>
          <div>
            <h2>
              Diary
              {streak > 0 && (
                <span className={styles.streak}>
                  <Icon of={Flame} />
                  <span className="number">{days(streak)}</span>
                </span>
              )}
            </h2>
            <p>Your daily notes journal</p>
          </div>
          <TextField
            label="Search the diary"
            placeholder="Search..."
            icon={Search}
            clearable
            value={search}
            onChange={setSearch}
          />
          <span>
            <IconButton icon={List} label="List view" pressed={mode === 'list'} onClick={() => setMode('list')} />
            <IconButton
              icon={CalendarDays}
              label="Calendar view"
              pressed={mode === 'calendar'}
              onClick={() => setMode('calendar')}
            />
          </span>
          <Button kind="main" onClick={() => void runCommand('open-daily-note', 'menu')}>
            Open Today
          </Button>
        </div>
      </div>
      {wanted && entries ? (
        <DiaryMatches entries={entries} search={wanted} />
      ) : (
        <div className={styles.scroll}>
          <div className={styles.column}>
            <div className={styles.week}>
              <IconButton icon={ChevronLeft} label="Previous week" turns data-repeats onClick={() => turn(-1)} />
              <Button kind="plain" data-tip="Back to this week" onClick={showToday}>
                {formatWeekRange(monday)}
              </Button>
              <IconButton icon={ChevronRight} label="Next week" turns data-repeats onClick={() => turn(1)} />
              {entries && <small className="number">{inWeek}/7 entries</small>}
            </div>
            {entries ? (
              <>
                <div key={monday} className={travel && styles[travel]}>
                  {mode === 'list' ? (
                    list
                  ) : (
                    <DiaryCalendar
                      days={week}
                      selected={selected}
                      onSelect={setSelected}
                      onCreate={(day) => void create(day)}
                    />
                  )}
                </div>
                <dl className={styles.figures}>
                  <div>
                    <dt>Total entries</dt>
                    <dd className="number">{entries.length + locked.size}</dd>
                  </div>
                  <div>
                    <dt>Day streak</dt>
                    <dd className="number">
                      {streak}
                      {streak > 0 && <Icon of={Flame} />}
                    </dd>
                  </div>
                  <div>
                    <dt>This week</dt>
                    <dd className="number">{inWeek}</dd>
                  </div>
                </dl>
                <Tip />
              </>
            ) : (
              <p className={styles.waiting}>Loading diary entries...</p>
            )}
          </div>
        </div>
      )}
    </div>
  )
}
