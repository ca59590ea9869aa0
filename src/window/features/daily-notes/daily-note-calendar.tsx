import { dateFormat } from '#core/language/index.ts'
import { Calendar, ChevronDown } from 'lucide-react'
import { useRef, useState } from 'react'
import { dailyNoteDateOf, dailyNotesController } from '#core/daily-notes/index.ts'
import { lazyComponent } from '#core/registry/lazy-component.ts'
import { Icon } from '#core/ui/index.ts'
import { parseLocalDate, todayDateString } from '#shared/paths/index.ts'
import type { TitlePartProps } from '#editor/screen/note-parts.ts'
import styles from './daily-notes.module.css'

const dayOfYear = dateFormat({ month: 'short', day: 'numeric', year: 'numeric' })

const CalendarPopover = lazyComponent(() => import('./calendar-popover.tsx'))

/** Stands where other notes have their name. */
export function DailyNoteCalendar({ path, onShowView }: TitlePartProps) {
  const trigger = useRef<HTMLButtonElement>(null)
  const [opener, setOpener] = useState<HTMLElement | null>(null)
  const date = dailyNoteDateOf(path) ?? todayDateString()
  const label = dayOfYear(parseLocalDate(date))

  function toggle() {
    if (!opener) dailyNotesController.calendarOpened()
    setOpener(opener ? null : trigger.current)
  }

  return (
    <>
      <button
        ref={trigger}
        type="button"
        className={`${styles.trigger} running-head`}
        aria-label={`Choose daily note date: ${label}`}
        aria-haspopup="dialog"
        aria-expanded={opener !== null}
        onClick={toggle}
      >
        <Icon of={Calendar} />
        {label}
        <Icon of={ChevronDown} />
      </button>
      {opener && (
        <CalendarPopover.View
          opener={opener}
          selected={date}
          onNavigate={() => onShowView()}
          onClose={() => setOpener(null)}
        />
      )}
    </>
  )
}
