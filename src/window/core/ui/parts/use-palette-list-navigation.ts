import { useLayoutEffect, useRef, useState, type KeyboardEvent, type RefObject } from 'react'

/** Scrolls the selected row of the list into sight. */
export function useRowInSight(selectedIndex: number): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const row = list.current?.querySelector(`[data-index="${selectedIndex}"]`)
    // The first row brings its heading along.
    if (selectedIndex === 0) list.current?.scrollTo({ top: 0 })
    else row?.scrollIntoView({ block: 'nearest' })
  }, [selectedIndex])
  return list
}

/** Arrow keys and Enter in a field that stands above its list; the focus stays in the field. */
export function usePaletteListNavigation<Item>({
  items,
  onSelect,
}: {
  items: readonly Item[]
  onSelect(item: Item): void
}) {
  const [wanted, setSelectedIndex] = useState(0)
  const selectedIndex = Math.max(0, Math.min(wanted, items.length - 1))
  const resultsRef = useRowInSight(selectedIndex)

  function handleKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    const item = items[selectedIndex]
    if (event.key === 'ArrowDown') setSelectedIndex(Math.min(selectedIndex + 1, items.length - 1))
    else if (event.key === 'ArrowUp') setSelectedIndex(Math.max(selectedIndex - 1, 0))
    else if (event.key !== 'Enter') return
    else if (item !== undefined) onSelect(item)
    event.preventDefault()
  }
  return { selectedIndex, setSelectedIndex, handleKeyDown, resultsRef }
}
