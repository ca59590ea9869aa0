import type { KeyboardEvent } from 'react'
import type { TreeLine } from '#core/note-files/file-index.ts'
import { createTypedName, findTypedName } from '#core/ui/parts/typed-name.ts'
import { pathDirName } from '#shared/paths/index.ts'
import { setExpanded, useShell } from '../shell-store.ts'
import { clearSelection, editName, sidebarStore } from './sidebar-store.ts'
import { deleteEntries, deleteEntry, openEntry } from './tree-actions.ts'
import { selectLine, selectUpTo } from './tree-selection.ts'

interface TreePlace {
  lines: readonly TreeLine[]
  /** The index of the line that the keys act on, or -1. */
  place: number
  /** The path of the open note. */
  active: string | null
}

interface Press extends TreePlace {
  event: KeyboardEvent<HTMLDivElement>
}

/** What a key does with the reached line. */
type LineKey = (line: TreeLine, press: Press) => void

const isRightToLeft = () => document.documentElement.dir === 'rtl'

function pageLength(list: HTMLElement): number {
  const rowHeight = list.querySelector('.tree-row')?.getBoundingClientRect().height || 28
  return Math.max(1, Math.floor(list.clientHeight / rowHeight) - 1)
}

/** Moves to another line. With Shift, the lines up to there are selected. */
function goTo(wanted: number, { event, lines, place }: Press): void {
  const to = Math.max(0, Math.min(lines.length - 1, wanted))
  const reached = lines[to]?.file.path ?? null
  if (event.shiftKey && reached) sidebarStore.setState((state) => selectUpTo(state, lines, place, to))
  else sidebarStore.setState({ anchor: reached })
  sidebarStore.setState({ reached })
}

const MOVES: Partial<Record<string, (press: Press) => number>> = {
  ArrowDown: ({ place }) => place + 1,
  ArrowUp: ({ place }) => place - 1,
  PageDown: ({ place, event }) => place + pageLength(event.currentTarget),
  PageUp: ({ place, event }) => place - pageLength(event.currentTarget),
  Home: () => 0,
  End: ({ lines }) => lines.length - 1,
}

const isOpenFolder = ({ file }: TreeLine) => file.isDirectory && useShell.getState().expanded.has(file.path)

const goInwards: LineKey = (line, press) => {
  if (isOpenFolder(line)) goTo(press.place + 1, press)
  else if (line.file.isDirectory) openEntry(line.file)
}

const goOutwards: LineKey = (line) => {
  if (isOpenFolder(line)) setExpanded(line.file.path, false)
  else if (line.depth > 0) sidebarStore.setState({ reached: pathDirName(line.file.path) })
}

/** Opens the menu at the row, as a click there would. */
const openMenu: LineKey = (_, { event, place }) => {
  const row = event.currentTarget.querySelector(`#line-${place}`)
  if (!row) return
  const { left, right, bottom } = row.getBoundingClientRect()
  const clientX = isRightToLeft() ? right - 24 : left + 24
  row.dispatchEvent(
    new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY: bottom, button: 2 }),
  )
}

const deleteLine: LineKey = ({ file: { path } }) => {
  const { selected } = sidebarStore.getState()
  if (selected.size > 1 && selected.has(path)) void deleteEntries([...selected]).then(clearSelection)
  else void deleteEntry(path)
}

const LINE_KEYS: Partial<Record<string, LineKey>> = {
  ArrowRight: (line, press) => (isRightToLeft() ? goOutwards : goInwards)(line, press),
  ArrowLeft: (line, press) => (isRightToLeft() ? goInwards : goOutwards)(line, press),
  Enter: ({ file }) => openEntry(file),
  ' ': ({ file }, { event, lines, active }) => {
    if (event.ctrlKey) sidebarStore.setState((state) => selectLine(state, lines, file.path, event, active))
    else openEntry(file, true)
  },
  F2: ({ file }) => editName(file.path),
  Delete: deleteLine,
  ContextMenu: openMenu,
}

export function createTreeKeys() {
  const typedName = createTypedName()

  /** Returns whether the key means something in the tree. */
  function act(press: Press): boolean {
    const { event, lines, place } = press
    const key = event.shiftKey && event.key === 'F10' ? 'ContextMenu' : event.key
    if (event.altKey || (event.ctrlKey && key.startsWith('Page'))) return false

    const typed = typedName(event)
    const move = MOVES[key]
    const line = lines[place]
    if (typed) {
      const found = findTypedName(lines, ({ file }) => file.name, typed, place)
      if (found >= 0) sidebarStore.setState({ reached: lines[found]!.file.path })
    } else if (move) goTo(move(press), press)
    else if (key === 'Escape' && sidebarStore.getState().selected.size) clearSelection()
    else if (line && LINE_KEYS[key]) LINE_KEYS[key](line, press)
    else return false
    return true
  }

  return (event: KeyboardEvent<HTMLDivElement>, tree: TreePlace): void => {
    if (act({ event, ...tree })) event.preventDefault()
  }
}
