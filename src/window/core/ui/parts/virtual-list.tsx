import { useCallback, useLayoutEffect, useRef, useState, type ComponentProps, type Key, type ReactNode } from 'react'
import { rowsInView } from './rows-in-view.ts'
import './virtual-list.css'

export interface VirtualListProps<Item> extends Omit<ComponentProps<'div'>, 'children'> {
  items: readonly Item[]
  /** The height that all rows share, as the style sheet would say it. */
  rowHeight?: string
  keyOf(item: Item): Key
  /** The row with this number is kept in view when the number changes. */
  reveal?: number
  children(item: Item, index: number): ReactNode
}

/** Draws only the rows that can be seen, so a hundred thousand scroll like ten. */
export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const { items, rowHeight = 'calc(var(--row) + 1px)', keyOf, reveal, children, className = '', ...rest } = props
  const list = useRef<HTMLDivElement>(null)
  const measure = useRef<HTMLDivElement>(null)
  const [row, setRow] = useState(29)
  const [range, setRange] = useState({ first: 0, last: Math.ceil(innerHeight / row) })

  const look = useCallback(() => {
    const box = list.current
    if (!box) return
    const next = rowsInView(box.scrollTop, box.clientHeight, row)
    setRange((old) => (old.first === next.first && old.last === next.last ? old : next))
  }, [row])

  useLayoutEffect(() => {
    const box = list.current
    const sample = measure.current
    if (!box || !sample) return
    const sizes = new ResizeObserver(() => {
      setRow(sample.getBoundingClientRect().height || 29)
      look()
    })
    sizes.observe(box)
    sizes.observe(sample)
    return () => sizes.disconnect()
  }, [look])

  useLayoutEffect(() => {
    const box = list.current
    if (!box || reveal === undefined || reveal < 0) return
    const top = reveal * row
    if (top < box.scrollTop) box.scrollTop = top
    else if (top + row > box.scrollTop + box.clientHeight) box.scrollTop = top + row - box.clientHeight
  }, [reveal, row])

  const first = Math.min(range.first, Math.max(0, items.length - 1))
  return (
    <div className={`virtual-list ${className}`} ref={list} onScroll={look} {...rest}>
      <div className="measure" ref={measure} style={{ height: rowHeight }} />
      <div className="whole" role="presentation" style={{ height: items.length * row }}>
        <div className="part" role="presentation" style={{ transform: `translateY(${first * row}px)` }}>
          {items.slice(first, range.last).map((item, index) => (
            <div key={keyOf(item)} role="presentation" style={{ height: row }}>
              {children(item, first + index)}
            </div>
          ))}
        </div>
      </div>
    </div>
  )
}
