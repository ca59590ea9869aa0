import { TrendingDown, TrendingUp } from 'lucide-react'
import { Icon } from '#core/ui/index.ts'
import type { DigestActivity } from '#shared/channels/digest.ts'
import { FigureTiles } from './figure-tiles.tsx'
import styles from './report.module.css'

function DigestDeltaBadge({ value }: { value: number }) {
  const isMore = value > 0
  return (
    <span className={`${styles.trend} ${isMore ? styles.up : styles.down} number`}>
      <Icon of={isMore ? TrendingUp : TrendingDown} />
      {isMore && '+'}
      {value.toLocaleString()}
    </span>
  )
}

const deltaOf = (value: number) => value !== 0 && <DigestDeltaBadge value={value} />

export const DigestActivityStats = ({ activity }: { activity: DigestActivity }) => (
  <FigureTiles
    tiles={[
      { label: 'Created', value: activity.notesCreated.toLocaleString(), note: deltaOf(activity.notesCreatedDelta) },
      { label: 'Edited', value: activity.notesEdited.toLocaleString(), note: deltaOf(activity.notesEditedDelta) },
      { label: 'Words', value: activity.wordsWritten.toLocaleString(), note: deltaOf(activity.wordsWrittenDelta) },
      { label: 'Active', value: `${activity.activeDays}/${activity.totalDays}` },
    ]}
  />
)
