import { useEffect, useRef, useState, type ReactNode } from 'react'

const ROWS_AT_ONCE = 25
const MARGIN = 800

function scrollerOf(element: HTMLElement): HTMLElement | null {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent
  }
  return null
}

interface SomeRowsProps {
  isNearAtFirst: boolean
  expectedHeight: number
  render(): ReactNode
}

function SomeRows({ isNearAtFirst, expectedHeight, render }: SomeRowsProps) {
  const [isNear, setNear] = useState(isNearAtFirst)
  const box = useRef<HTMLUListElement>(null)
  const [height, setHeight] = useState(expectedHeight)
  useEffect(() => {
    const element = box.current
    if (!element) return
    const observer = new IntersectionObserver(
      ([entry]) => {
        // Rows with the focus stay, however far they are scrolled away.
        const isWanted = entry!.isIntersecting || element.contains(document.activeElement)
        if (!isWanted) setHeight(entry!.boundingClientRect.height)
        setNear(isWanted)
      },
      { root: scrollerOf(element), rootMargin: `${MARGIN}px 0px` },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return (
    <ul ref={box} style={isNear ? undefined : { height }}>
      {isNear && render()}
    </ul>
  )
}

interface RowsWhenNearProps<Item> {
  items: readonly Item[]
  /** About as high as a row, until it has been rendered. */
  rowHeight: number
  /** Rendered before anybody can tell what is in view. */
  isAtTop: boolean
  children(item: Item): ReactNode
}

/** Rows of any height inside a page that scrolls. Only those near the visible part are rendered. */
export function RowsWhenNear<Item>({ items, rowHeight, isAtTop, children }: RowsWhenNearProps<Item>) {
  const parts: ReactNode[] = []
  for (let start = 0; start < items.length; start += ROWS_AT_ONCE) {
    const part = items.slice(start, start + ROWS_AT_ONCE)
    parts.push(
      <SomeRows
        key={start}
        isNearAtFirst={isAtTop && start === 0}
        expectedHeight={part.length * rowHeight}
        render={() => part.map((item) => children(item))}
      />,
    )
  }
  return parts
}
