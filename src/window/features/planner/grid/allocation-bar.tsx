import type { CSSProperties } from 'react'
import type { PlannerBlockType } from '#core/planner/index.ts'
import { Dot } from '#core/ui/index.ts'
import { formatMinutesShort } from '../planner-view.ts'
import { plannerAllocation, type AllocationItem, type AllocationResult } from './planner-allocation.ts'
import styles from './allocation-bar.module.css'

export interface PlannerAllocationBarProps {
  scope: 'week' | 'day'
  dates: readonly string[]
  items: readonly AllocationItem[]
  types: readonly PlannerBlockType[]
  workStart: number
  workEnd: number
}

function Summary({ scope, result }: { scope: 'week' | 'day'; result: AllocationResult }) {
  const { capacity, unplanned, overbooked } = result
  if (!capacity)
    return (
      <p>
        <b>Weekend</b> · <b>{formatMinutesShort(overbooked)}</b> planned
      </p>
    )
  return (
    <p>
      <b>{formatMinutesShort(capacity)}</b> of work time this {scope} ·{' '}
      {overbooked > 0 ? (
        <span className={styles.over}>
          <b>{formatMinutesShort(overbooked)}</b> over
        </span>
      ) : (
        <>
          <b>{formatMinutesShort(unplanned)}</b> unplanned
        </>
      )}
    </p>
  )
}

const kind = (color: string) => ({ '--kind': color }) as CSSProperties

/** How the work hours of the shown days are booked, by type of block. */
export function PlannerAllocationBar({ scope, dates, items, types, workStart, workEnd }: PlannerAllocationBarProps) {
  const result = plannerAllocation.compute(dates, items, types, workStart, workEnd)
  const { capacity, segments, unplanned, overbooked } = result
  const whole = Math.max(1, capacity, capacity + overbooked)
  const listed = segments.map(({ label, minutes }) => `${label} ${formatMinutesShort(minutes)}`).join(', ')
  return (
    <div
      className={styles.allocation}
      role="group"
      aria-label={`${scope === 'week' ? 'This week' : 'This day'}: how your work hours are allocated`}
    >
      <Summary scope={scope} result={result} />
      <div className={styles.bar} role="img" aria-label={listed || 'Nothing planned'}>
        {segments.map(({ id, label, color, minutes }) => (
          <i
            key={id}
            style={{ ...kind(color), width: `${(minutes / whole) * 100}%` }}
            data-tip={`${label}: ${formatMinutesShort(minutes)}`}
          />
        ))}
      </div>
      {segments.length > 0 ? (
        <ul>
          {segments.map(({ id, label, color, minutes }) => (
            <li key={id} style={kind(color)}>
              <Dot tint="var(--tone)" />
              <b>{label}</b>
              {formatMinutesShort(minutes)}
            </li>
          ))}
          {unplanned > 0 && (
            <li>
              <Dot tint="var(--rest)" />
              <b>Unplanned</b>
              {formatMinutesShort(unplanned)}
            </li>
          )}
        </ul>
      ) : (
        <p className={styles.hint}>Nothing planned in work hours yet. Drag on the grid to block time.</p>
      )}
    </div>
  )
}
