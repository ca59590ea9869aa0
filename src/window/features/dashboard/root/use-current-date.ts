import { useEffect, useState } from 'react'

/** The date and time, renewed at each full hour. */
export function useCurrentDate(): Date {
  const [date, setDate] = useState(() => new Date())
  useEffect(() => {
    const next = new Date(date)
    next.setHours(date.getHours() + 1, 0, 0, 0)
    const timer = setTimeout(() => setDate(new Date()), +next - Date.now())
    return () => clearTimeout(timer)
  }, [date])
  return date
}
