import type { CSSProperties } from 'react'
import { isBoardCard } from '#core/tasks/index.ts'
import { PRIORITY_TINTS, priorityOption } from '../pickers/task-choices.ts'
import {
  dateText,
  RowFrame,
  RowTitle,
  shownDateOf,
  titleOf,
  TodayButton,
  useTimeText,
  type RowProps,
} from './row-parts.tsx'
import { useRowPopup } from './row-popup.tsx'
import { DueChip, PriorityChip } from './task-chips.tsx'
import styles from './task-row.module.css'

export interface TaskRowProps extends RowProps {
  /** Tags, time, and buttons for priority and date; without them, date and time stand below the title. */
  showMetadata?: boolean
}

const SHOWN_TAGS = 2

function Tags({ tags }: { tags: readonly string[] }) {
  if (!tags.length) return null
  const hidden = tags.length - SHOWN_TAGS
  return (
    <span className={styles.tags} data-tip={hidden > 0 ? tags.map((tag) => `#${tag}`).join(' ') : undefined}>
      {tags.slice(0, SHOWN_TAGS).map((tag) => `#${tag} `)}
      {hidden > 0 && `+${hidden}`}
    </span>
  )
}

function WideRow(row: RowProps) {
  const { info } = row
  const { priority } = info.fields
  const title = titleOf(info)
  const popup = useRowPopup(info)
  const time = useTimeText(info)
  // Words, dates and place of a card change only on its board, so it has no buttons for them.
  const isCard = isBoardCard(info.task)
  const tint = priority && PRIORITY_TINTS[priorityOption(priority).tone]
  return (
    <RowFrame {...row} popup={popup} style={tint ? ({ '--tint': tint } as CSSProperties) : undefined}>
      <RowTitle {...row} isCut context={[isCard && dateText(info)]} />
      <Tags tags={info.tags} />
      <TodayButton {...row} />
      {time && <span className="number">{time}</span>}
      <span className={styles.rank}>
        {!isCard && <PriorityChip task={title} priority={priority} onClick={popup.openAt('priority')} />}
      </span>
      <span className={styles.due}>
        {!isCard && <DueChip task={title} {...shownDateOf(info)} onClick={popup.openAt('date')} />}
      </span>
    </RowFrame>
  )
}

/** For places beside a note and small windows. */
function NarrowRow(row: RowProps) {
  const { info } = row
  const time = useTimeText(info)
  return (
    <RowFrame {...row} popup={useRowPopup(info)} className={styles.compact}>
      <RowTitle {...row} context={[dateText(info), time && <span>{time}</span>]} />
      <TodayButton {...row} />
    </RowFrame>
  )
}

/** One task in a list. */
export const TaskRow = ({ showMetadata = true, ...row }: TaskRowProps) =>
  showMetadata ? <WideRow {...row} /> : <NarrowRow {...row} />
