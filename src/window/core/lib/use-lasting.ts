import { useEffect, useState } from 'react'

/** True once a state has lasted for a while, and as long as it goes on. */
export function useLasting(on: boolean, wait: number): boolean {
  const [lasts, setLasts] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setLasts(on), on ? wait : 0)
    return () => clearTimeout(timer)
  }, [on, wait])
  return on && lasts
}
