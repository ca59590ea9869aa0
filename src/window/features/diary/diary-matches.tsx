import { SearchX } from 'lucide-react'
import { useMemo } from 'react'
import { dailyNotesController, type DailyNoteEntry } from '#core/daily-notes/index.ts'
import { EmptyState, VirtualList } from '#core/ui/index.ts'
import { NoteCounts } from './day-rows.tsx'
import { plainPreview } from './plain-preview.ts'
import styles from './diary.module.css'

/** All days whose date or first words hold what is searched for. */
export function DiaryMatches({ entries, search }: { entries: readonly DailyNoteEntry[]; search: string }) {
  const matches = useMemo(() => {
    const wanted = search.toLowerCase()
    return entries.filter(({ dateLabel, preview }) => `${dateLabel}\n${preview}`.toLowerCase().includes(wanted))
  }, [entries, search])
  if (!matches.length)
    return (
      <EmptyState icon={SearchX} title="No entries found">
        The search looks at the dates and the first words of your daily notes
      </EmptyState>
    )
  return (
    <VirtualList
      items={matches}
      rowHeight="60px"
      keyOf={({ path }) => path}
      className={styles.matches}
      role="group"
      aria-label="Entries found"
    >
      {(entry) => (
        <button type="button" className={styles.match} onClick={() => dailyNotesController.openFromDiary(entry.path)}>
          <span className={styles.line}>
            <b className="cut">{entry.dateLabel}</b>
            <NoteCounts entry={entry} />
          </span>
          <span className="cut">{plainPreview(entry.preview)}</span>
        </button>
      )}
    </VirtualList>
  )
}
