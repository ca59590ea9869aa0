import { useLayoutEffect, useState, type RefObject } from 'react'
import type { RowSizes } from './sections-in-view.ts'

const EXPECTED: RowSizes = { heading: 40, row: 45 }

/** Measures the first rows of a view. How high the others are decides only how far the list scrolls. */
export function useRowSizes(list: RefObject<HTMLElement | null>, view: string): RowSizes {
  const [measured, setMeasured] = useState({ view: '', sizes: EXPECTED })
  const isMeasured = measured.view === view
  useLayoutEffect(() => {
    const element = list.current
    if (!element || isMeasured) return
    const observer = new ResizeObserver(() => {
      const rows = [...element.querySelectorAll('li')]
      const row = rows.reduce((sum, { offsetHeight }) => sum + offsetHeight, 0) / rows.length
      const heading = element.querySelector('header')?.offsetHeight ?? EXPECTED.heading
      if (row) setMeasured({ view, sizes: { row, heading } })
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [list, view, isMeasured])
  return isMeasured ? measured.sizes : EXPECTED
}
