import {
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
  type ComponentProps,
  type CSSProperties,
  type Key,
  type ReactNode,
} from 'react'
import { rowsInView } from './rows-in-view.ts'
import './virtual-list.css'

export interface VirtualListProps<Item> extends Omit<ComponentProps<'div'>, 'children'> {
  items: readonly Item[]
  /** The height of every row, as a CSS length. */
  rowHeight?: string
  keyOf(item: Item, index: number): Key
  /** The index of a row that is scrolled into view when the index changes. */
  reveal?: number
  /** The index of a row that stays even while it is out of view, since the user writes in it. */
  kept?: number
  children(item: Item, index: number): ReactNode
}

/** Renders only the visible rows, for lists of 100,000 and more. */
export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const {
    items,
    rowHeight = 'calc(var(--row) + 1px)',
    keyOf,
    reveal,
    kept = -1,
    children,
    className = '',
    ...rest
  } = props
  const list = useRef<HTMLDivElement>(null)
  const measure = useRef<HTMLDivElement>(null)
  const [row, setRow] = useState(29)
  const [range, setRange] = useState({ first: 0, last: Math.ceil(innerHeight / row) })

  /**
   * The last known visible part. Measuring it after each change would make the browser lay out the whole window again.
   */
  const seen = useRef({ top: 0, height: 0 })

  const look = useCallback(() => {
    const box = list.current
    if (!box) return
    // The last rows may lie under the element below the list.
    const covered = parseFloat(getComputedStyle(box).scrollPaddingBlockEnd) || 0
    seen.current = { top: box.scrollTop, height: box.clientHeight - covered }
    const next = rowsInView(box.scrollTop, box.clientHeight, row)
    setRange((old) => (old.first === next.first && old.last === next.last ? old : next))
  }, [row])

  useLayoutEffect(() => {
    const box = list.current
    const sample = measure.current
    if (!box || !sample) return
    const sizes = new ResizeObserver(() => {
      // While a dialog opens with an animation, its rows look smaller than they are.
      setRow(parseFloat(getComputedStyle(sample).height) || 29)
      look()
    })
    sizes.observe(box)
    sizes.observe(sample)
    return () => sizes.disconnect()
  }, [look])

  useLayoutEffect(() => {
    const box = list.current
    if (!box || reveal === undefined || reveal < 0) return
    if (!seen.current.height) look()
    const { top, height } = seen.current
    const next = Math.min(reveal * row, Math.max(top, (reveal + 1) * row - height))
    if (next === top) return
    box.scrollTop = next
    seen.current.top = box.scrollTop
  }, [reveal, row, look])

  const first = Math.min(range.first, Math.max(0, items.length - 1))
  const drawRow = (item: Item, at: number, place?: CSSProperties) => (
    <div key={keyOf(item, at)} role="presentation" style={{ height: row, ...place }}>
      {children(item, at)}
    </div>
  )
  const rows = items.slice(first, range.last).map((item, index) => drawRow(item, first + index))
  if (kept >= 0 && (kept < first || kept >= range.last)) {
    const far = drawRow(items[kept]!, kept, { position: 'absolute', width: '100%', top: (kept - first) * row })
    // Its element must not move among the others, or it would lose the focus.
    if (kept < first) rows.unshift(far)
    else rows.push(far)
  }
  return (
    <div className={`virtual-list ${className}`} ref={list} onScroll={look} {...rest}>
      <div className="measure" ref={measure} style={{ height: rowHeight }} />
      <div className="whole" role="presentation" style={{ height: items.length * row }}>
        <div className="part" role="presentation" style={{ transform: `translateY(${first * row}px)` }}>
          {rows}
        </div>
      </div>
    </div>
  )
}
