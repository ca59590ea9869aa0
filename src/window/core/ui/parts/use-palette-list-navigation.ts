import { useCallback, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'

/** Arrow keys and Enter in a field that stands above its list; the focus stays in the field. */
export function usePaletteListNavigation<Item>({
  items,
  onSelect,
  keyOf,
}: {
  items: readonly Item[]
  onSelect(item: Item): void
  /** By which the selected item is known again when others come before it; undefined as long as it may be replaced. */
  keyOf?(item: Item): string | undefined
}) {
  const [wanted, setWanted] = useState<{ index: number; key?: string }>({ index: 0 })
  const setSelectedIndex = useCallback((index: number) => setWanted({ index }), [])
  const known = wanted.key === undefined ? -1 : items.findIndex((item) => keyOf?.(item) === wanted.key)
  const selectedIndex = known >= 0 ? known : Math.max(0, Math.min(wanted.index, items.length - 1))
  const selected = items[selectedIndex]
  const key = selected && keyOf?.(selected)
  if (key !== undefined && key !== wanted.key) setWanted({ index: selectedIndex, key })
  const resultsRef = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const row = resultsRef.current?.querySelector(`[data-index="${selectedIndex}"]`)
    // The first row brings its heading along.
    if (selectedIndex === 0) resultsRef.current?.scrollTo({ top: 0 })
    else row?.scrollIntoView({ block: 'nearest' })
  }, [selectedIndex])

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
