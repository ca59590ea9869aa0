import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import { notesController } from '#core/notes/index.ts'
import { SectionHead } from '#core/ui/index.ts'
import { dashboardController } from '#core/workspace/index.ts'
import { moodHueOf } from '#features/moods/index.ts'
import { reflectionExcerpt } from './reflect-figures.ts'
import styles from './reflect.module.css'

const RECENT_REFLECTIONS_LIMIT = 3

function open(path: string) {
  dashboardController.reflectionOpened()
  notesController.open(path, 'read', false, 'dashboard_v2_reflection')
}

/** `entries` begin with the newest. */
export function RecentReflections({ entries }: { entries: readonly DailyNoteEntry[] }) {
  const written = entries.filter(({ reflection }) => reflection?.response.trim()).slice(0, RECENT_REFLECTIONS_LIMIT)
  return (
    <section className={styles.reflections}>
      <SectionHead title="Recent reflections" />
      {written.length === 0 && <p>Reflections you write above will collect here over time.</p>}
      {written.map(({ path, dateLabel, mood, reflection }) => (
        <button key={path} type="button" className="card pressable" style={moodHueOf(mood)} onClick={() => open(path)}>
          <i />
          <small>{dateLabel}</small>
          {reflection!.prompt && <b dir="auto">{reflection!.prompt}</b>}
          <span dir="auto">{reflectionExcerpt(reflection!.response)}</span>
        </button>
      ))}
    </section>
  )
}
