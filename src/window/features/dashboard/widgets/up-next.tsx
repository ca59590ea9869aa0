import { Plus, Video, X } from 'lucide-react'
import { useEffect, useEffectEvent, useState, type CSSProperties } from 'react'
import { formatPlannerTime, plannerController } from '#core/planner/index.ts'
import { Badge, Button, Card, Dot, IconButton, Modal, SectionHead } from '#core/ui/index.ts'
import { joinCall, Planner, useRestOfDay } from '#features/planner/index.ts'
import styles from './up-next.module.css'

const UP_NEXT_VISIBLE_ITEMS = 4

type Source = Parameters<typeof plannerController.upNextDayOpened>[0]

/** What is left of today, for screens without room for a week. */
export function UpNext() {
  const { items, timeFormat, isLoaded } = useRestOfDay()
  const [opened, setOpened] = useState<Source | null>(null)
  const reportView = useEffectEvent(() => plannerController.upNextViewed(items.length))
  useEffect(() => {
    if (isLoaded) reportView()
  }, [isLoaded])
  const open = (from: Source) => {
    plannerController.upNextDayOpened(from)
    setOpened(from)
  }
  const more = items.length - UP_NEXT_VISIBLE_ITEMS
  return (
    <section aria-label="Up next">
      <SectionHead title="Up next">
        <Button kind="plain" onClick={() => open('header')}>
          Your day
        </Button>
        <IconButton icon={Plus} label="Add to your day" onClick={() => open('add')} />
      </SectionHead>
      <Card className={styles.card}>
        {isLoaded && !items.length && (
          <div className={styles.empty}>
            Nothing else planned today.
            <Button onClick={() => open('empty')}>Plan your day</Button>
          </div>
        )}
        {items.slice(0, UP_NEXT_VISIBLE_ITEMS).map(({ key, title, start, end, color, now, conferenceUrl }) => (
          <div key={key} className={styles.item}>
            <button type="button" className="row" onClick={() => open('item')}>
              <span style={{ '--kind': color ?? 'var(--text-3)' } as CSSProperties}>
                <Dot tint="var(--tone)" />
              </span>
              <span className="cut">{title}</span>
              {now ? (
                <Badge accent>Now</Badge>
              ) : (
                <time className="number">
                  {formatPlannerTime(start, timeFormat)} - {formatPlannerTime(end, timeFormat)}
                </time>
              )}
            </button>
            {conferenceUrl && (
              <Button icon={Video} onClick={() => joinCall(conferenceUrl)}>
                Join
              </Button>
            )}
          </div>
        ))}
        {more > 0 && <p>{more} more later today</p>}
      </Card>
      {opened && (
        <Modal label="Your day" className={styles.day} onClose={() => setOpened(null)}>
          <header>
            <IconButton icon={X} label="Close" onClick={() => setOpened(null)} />
            <h2>Your day</h2>
          </header>
          <Planner surface="right_bar" createOnOpen={opened === 'add'} />
        </Modal>
      )}
    </section>
  )
}
