export interface LaneItem {
  key: string
  /** Minutes of the day. */
  start: number
  end: number
}

export interface Lane {
  lane: number
  /** How many lanes share the width. */
  lanes: number
}

/** Puts overlapping items side by side. Items that only touch don't share the width. */
export function layoutLanes(items: readonly LaneItem[]): Map<string, Lane> {
  const placed = new Map<string, Lane>()
  const ordered = items.toSorted((one, other) => one.start - other.start || other.end - one.end)
  let group: Lane[] = []
  /** When each lane of the group is free again. */
  let ends: number[] = []
  const close = () => {
    for (const lane of group) lane.lanes = ends.length
    group = []
    ends = []
  }
  for (const { key, start, end } of ordered) {
    if (ends.every((busyUntil) => busyUntil <= start)) close()
    const free = ends.findIndex((busyUntil) => busyUntil <= start)
    const at = free < 0 ? ends.length : free
    ends[at] = end
    const lane: Lane = { lane: at, lanes: 1 }
    group.push(lane)
    placed.set(key, lane)
  }
  close()
  return placed
}
