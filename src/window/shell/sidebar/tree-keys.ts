import type { KeyboardEvent } from 'react'
import type { TreeLine } from '#core/note-files/file-index.ts'
import { vaultTree } from '#core/workspace/index.ts'
import { pathDirName } from '#shared/paths/index.ts'
import { setExpanded, useShell } from '../shell-store.ts'
import { clearSelection, editName, sidebarStore } from './sidebar-store.ts'
import { deleteEntries, deleteEntry, openEntry } from './tree-actions.ts'
import { selectLine } from './tree-selection.ts'

interface TreePlace {
  lines: readonly TreeLine[]
  /** Where the keyboard stands; -1 for nowhere. */
  place: number
  active: string | null
}

/** Letters that follow each other within this time are one word. */
const TYPING_MS = 700

const isRightToLeft = () => document.documentElement.dir === 'rtl'

/** The next line whose name begins with the text; a single letter goes on from line to line. */
function findTyped(lines: readonly TreeLine[], place: number, text: string): number {
  const start = text.length === 1 ? place + 1 : Math.max(place, 0)
  for (let step = 0; step < lines.length; step++) {
    const at = (start + step) % lines.length
    if (lines[at]!.file.name.slice(0, text.length).toLowerCase() === text) return at
  }
  return -1
}

function rowHeight(list: HTMLElement): number {
  return list.querySelector('.tree-row')?.getBoundingClientRect().height || 28
}

/** The menu opens at the row, as if it had been clicked there. */
function openMenuOfRow(list: HTMLElement, place: number): void {
  const row = list.querySelector(`#line-${place}`)
  if (!row) return
  const { left, right, bottom } = row.getBoundingClientRect()
  const clientX = isRightToLeft() ? right - 24 : left + 24
  row.dispatchEvent(
    new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY: bottom, button: 2 }),
  )
}

async function deleteReached({ lines, place }: TreePlace): Promise<void> {
  const { path } = lines[place]!.file
  const { selected } = sidebarStore.getState()
  const neighbour = (lines[place + 1] ?? lines[place - 1])?.file.path ?? null
  if (selected.size > 1 && selected.has(path)) {
    await deleteEntries([...selected])
    clearSelection()
  } else await deleteEntry(path)
  // The keyboard stays about here.
  if (!vaultTree.getState().index?.find(path)) sidebarStore.setState({ reached: neighbour })
}

export function createTreeKeys() {
  let typed = ''
  let typedAt = 0

  return function press(event: KeyboardEvent<HTMLDivElement>, tree: TreePlace): void {
    const { lines, place, active } = tree
    const list = event.currentTarget
    const line = lines[place]
    const file = line?.file
    const { key, ctrlKey, metaKey, altKey, shiftKey } = event
    const { expanded } = useShell.getState()

    function go(to: number): void {
      const next = lines[Math.max(0, Math.min(lines.length - 1, to))]?.file.path ?? null
      if (shiftKey && next)
        sidebarStore.setState((state) => selectLine(state, lines, next, event, file?.path ?? active))
      sidebarStore.setState({ reached: next })
    }
    function find(letter: string): void {
      const now = event.timeStamp
      const isSameWord = now - typedAt < TYPING_MS && typed !== letter
      typed = (isSameWord ? typed : '') + letter.toLowerCase()
      typedAt = now
      const at = findTyped(lines, place, typed)
      if (at >= 0) sidebarStore.setState({ reached: lines[at]!.file.path })
    }
    const [inwards, outwards] = isRightToLeft() ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
    const page = Math.max(1, Math.floor(list.clientHeight / rowHeight(list)) - 1)
    const isTyping =
      key.length === 1 && !ctrlKey && !metaKey && !altKey && (key !== ' ' || event.timeStamp - typedAt < TYPING_MS)

    if (altKey || (ctrlKey && key.startsWith('Page'))) return
    else if (key === 'ArrowDown') go(place + 1)
    else if (key === 'ArrowUp') go(place - 1)
    else if (key === 'PageDown') go(place + page)
    else if (key === 'PageUp') go(place - page)
    else if (key === 'Home') go(0)
    else if (key === 'End') go(lines.length - 1)
    else if (key === 'Escape' && sidebarStore.getState().selected.size) clearSelection()
    else if (isTyping) find(key)
    else if (!file) return
    else if (key === inwards) {
      if (file.isDirectory && expanded.has(file.path)) go(place + 1)
      else if (file.isDirectory) openEntry(file)
    } else if (key === outwards) {
      if (file.isDirectory && expanded.has(file.path)) setExpanded(file.path, false)
      else if (line.depth > 0) sidebarStore.setState({ reached: pathDirName(file.path) })
    } else if (key === ' ' && ctrlKey)
      sidebarStore.setState((state) => selectLine(state, lines, file.path, event, active))
    else if (key === 'Enter' || key === ' ') openEntry(file, key === ' ')
    else if (key === 'F2') editName(file.path)
    else if (key === 'Delete') void deleteReached(tree)
    else if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) openMenuOfRow(list, place)
    else return
    event.preventDefault()
  }
}
