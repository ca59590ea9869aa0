import { CalendarDays, Clock, FileText, MapPin, Users, Video } from 'lucide-react'
import { useState } from 'react'
import {
  formatPlannerRange,
  longDayLabel,
  plannerController,
  type PlannerBlockType,
  type CalendarItem,
  type PlannerTimeFormat,
} from '#core/planner/index.ts'
import { holdKeysWhile } from '#core/focus/typed-ahead.ts'
import { Button } from '#core/ui/index.ts'
import { showPlannerError } from '../planner-view.ts'
import { CardLine, CardTools } from './card-parts.tsx'
import styles from './cards.module.css'
import { joinCall } from './join-button.tsx'

interface PlannerEventCardProps {
  event: CalendarItem
  types: readonly PlannerBlockType[]
  timeFormat: PlannerTimeFormat
  onClose(): void
}

const MEETING = 'meeting'

/** An event of the calendar, which can't be changed here. */
export function PlannerEventCard({ event: item, types, timeFormat, onClose }: PlannerEventCardProps) {
  const [isOpening, setOpening] = useState(false)
  const { title, attendees, location, conferenceUrl } = item.event
  const guests = attendees.filter(({ self }) => !self).length

  async function takeNotes() {
    if (isOpening) return false
    setOpening(true)
    try {
      await plannerController.takeEventNotes(item, types.some(({ id }) => id === MEETING) ? MEETING : null)
      onClose()
      return true
    } catch (error) {
      showPlannerError(error)
      setOpening(false)
      return false
    }
  }

  return (
    <div className={styles.item}>
      <CardTools onClose={onClose} />
      <CardLine head icon={CalendarDays}>
        <h2 className={styles.title} dir="auto">
          {title}
        </h2>
      </CardLine>
      <CardLine icon={Clock}>
        <p className={styles.note}>
          {longDayLabel(item.date)} · {formatPlannerRange(item.start, item.end, timeFormat)}
        </p>
      </CardLine>
      {guests > 0 && (
        <CardLine icon={Users}>
          <p className={styles.note}>
            {guests} {guests === 1 ? 'guest' : 'guests'}
          </p>
        </CardLine>
      )}
      {location && (
        <CardLine icon={MapPin}>
          <p className={styles.note} dir="auto">
            {location}
          </p>
        </CardLine>
      )}
      <CardLine apart>
        <div className={styles.flow}>
          {conferenceUrl && (
            <Button icon={Video} onClick={() => joinCall(conferenceUrl)}>
              Join
            </Button>
          )}
          <Button icon={FileText} disabled={isOpening} onClick={() => holdKeysWhile(takeNotes())}>
            {item.notePath ? 'Open notes' : 'Take notes'}
          </Button>
        </div>
        <p className="hint">
          From Google Calendar. Taking notes adds it to your daily log, where it keeps following the calendar.
        </p>
      </CardLine>
    </div>
  )
}
