import { useLayoutEffect, useRef, useState, type KeyboardEvent, type RefObject } from 'react'

/** Scrolls the selected row of the list into sight. */
export function useRowInSight(selectedIndex: number): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const row = list.current?.querySelector(`[data-index="${selectedIndex}"]`)
    // The first row brings its heading along.
    if (selectedIndex <= 0) list.current?.scrollTo({ top: 0 })
    else row?.scrollIntoView({ block: 'nearest' })
  }, [selectedIndex])
  return list
}

interface PaletteList<Item> {
  items: readonly Item[]
  /** The items only look like what was typed. Enter takes none of them unless the user has selected it. */
  areGuesses?: boolean
  onSelect(item: Item): void
}

/** Arrow keys and Enter in a field that stands above its list; the focus stays in the field. */
export function usePaletteListNavigation<Item>({ items, areGuesses = false, onSelect }: PaletteList<Item>) {
  /** Null until the user selects something. */
  const [wanted, setSelectedIndex] = useState<number | null>(null)
  const selectedIndex = Math.min(wanted ?? (areGuesses ? -1 : 0), items.length - 1)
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
