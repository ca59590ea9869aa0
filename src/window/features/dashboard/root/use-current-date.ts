import { useMemo } from 'react'
import { useClock } from '#core/lib/index.ts'

const startOfHour = () => new Date().setMinutes(0, 0, 0)

/** The date and the hour of the day. */
export function useCurrentDate(): Date {
  const hour = useClock(startOfHour)
  return useMemo(() => new Date(hour), [hour])
}
