import { useLayoutEffect, useRef, type RefObject } from 'react'

/** For work that outlives the render in which it began. */
export function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value)
  useLayoutEffect(() => {
    latest.current = value
  })
  return latest
}
