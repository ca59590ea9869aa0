import { isWeekendDay, type PlannerBlockType } from '#core/planner/index.ts'
import { ALLOCATION_SLOT_MINUTES, CALENDAR_BLOCK_TYPE, UNTYPED_BLOCK_TYPE } from '../planner-view.ts'

export interface AllocationItem {
  date: string
  /** Minutes of the day. */
  start: number
  end: number
  typeId: string | null
  source: 'block' | 'event'
}

interface AllocationSegment {
  id: string
  label: string
  color: string
  minutes: number
}

/** All in minutes. */
export interface AllocationResult {
  capacity: number
  segments: AllocationSegment[]
  unplanned: number
  overbooked: number
}

/** How the work hours of some days are booked. Where a block lies over an event, the block counts. */
function compute(
  dates: readonly string[],
  items: readonly AllocationItem[],
  types: readonly PlannerBlockType[],
  workStart: number,
  workEnd: number,
): AllocationResult {
  const capacity = Math.max(0, workEnd - workStart) * dates.filter((date) => !isWeekendDay(date)).length
  const known = new Set(types.map(({ id }) => id))
  const eventType = known.has('meeting') ? 'meeting' : CALENDAR_BLOCK_TYPE.id
  const minutes = new Map<string, number>()
  for (const date of dates) {
    const slots = new Map<number, string>()
    const mark = ({ start, end }: AllocationItem, type: string, isOver: boolean) => {
      for (let at = Math.max(start, workStart); at < Math.min(end, workEnd); at += ALLOCATION_SLOT_MINUTES) {
        const slot = Math.floor((at - workStart) / ALLOCATION_SLOT_MINUTES)
        if (isOver || !slots.has(slot)) slots.set(slot, type)
      }
    }
    const ofDay = items.filter((item) => item.date === date)
    for (const item of ofDay) if (item.source === 'event') mark(item, eventType, false)
    for (const item of ofDay) {
      const type = item.typeId && known.has(item.typeId) ? item.typeId : UNTYPED_BLOCK_TYPE.id
      if (item.source === 'block') mark(item, type, true)
    }
    for (const type of slots.values()) minutes.set(type, (minutes.get(type) ?? 0) + ALLOCATION_SLOT_MINUTES)
  }
  const segments = [
    ...types.map(({ id, name, color }) => ({ id, label: name, color })),
    CALENDAR_BLOCK_TYPE,
    UNTYPED_BLOCK_TYPE,
  ]
    .map(({ id, label, color }) => ({ id, label, color, minutes: minutes.get(id) ?? 0 }))
    .filter((segment) => segment.minutes > 0)
  const booked = segments.reduce((sum, segment) => sum + segment.minutes, 0)
  return {
    capacity,
    segments,
    unplanned: Math.max(0, capacity - booked),
    overbooked: Math.max(0, booked - capacity),
  }
}

export const plannerAllocation = { compute }
