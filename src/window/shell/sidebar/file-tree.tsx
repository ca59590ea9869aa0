import { FolderOpen } from 'lucide-react'
import { useMemo, useState, type KeyboardEvent, type MouseEvent } from 'react'
import { treeLines, type TreeLine } from '#core/services/file-index.ts'
import { displayName } from '#core/services/note-titles.ts'
import { vaultTree } from '#core/stores/index.ts'
import { EmptyState, showMenu, TreeRow, VirtualList } from '#core/ui/index.ts'
import { pathDirName } from '#shared/paths/index.ts'
import { useActivePath } from '../active-note.ts'
import { fileActions } from '../file-actions.ts'
import { openToWrite } from '../focus-text.ts'
import { deleteNote, openNote, renameNote } from '../note-actions.ts'
import { askForProtection, protectionOf } from '../protected-items/protected-item-layer.tsx'
import { setExpanded, useShell } from '../shell-store.ts'
import { fileKind } from './file-kinds.ts'

export function FileTree() {
  const { index, version } = vaultTree()
  const expanded = useShell((state) => state.expanded)
  const active = useActivePath()
  const renaming = useShell((state) => state.renaming)
  const [reached, setReached] = useState<string | null>(null)
  // The index stays the same object while its version grows.
  // eslint-disable-next-line react/exhaustive-deps
  const lines = useMemo(() => (index ? treeLines(index, expanded) : []), [index, version, expanded])
  const place = useMemo(() => lines.findIndex(({ file }) => file.path === (reached ?? active)), [lines, reached, active])
  const rename = (path: string | null) => useShell.setState({ renaming: path })

  function press({ file }: TreeLine, event: MouseEvent) {
    setReached(file.path)
    if (protectionOf(file.path) === 'locked') void askForProtection('access', file.path)
    else if (file.isDirectory) setExpanded(file.path, !expanded.has(file.path))
    else openToWrite(file.path, event.ctrlKey || event.metaKey)
  }
  function openMenu({ file }: TreeLine, event: MouseEvent) {
    event.preventDefault()
    setReached(file.path)
    void showMenu(fileActions(file, () => rename(file.path), rename), event)
  }
  function onKeyDown(event: KeyboardEvent<HTMLDivElement>) {
    const line = lines[place]
    const go = (to: number) => setReached(lines[Math.max(0, Math.min(lines.length - 1, to))]?.file.path ?? null)
    const [inwards, outwards] = document.documentElement.dir === 'rtl' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
    const page = Math.floor(event.currentTarget.clientHeight / 29) - 1
    if (event.key === 'ArrowDown') go(place + 1)
    else if (event.key === 'ArrowUp') go(place - 1)
    else if (event.key === 'PageDown') go(place + page)
    else if (event.key === 'PageUp') go(place - page)
    else if (event.key === 'Home') go(0)
    else if (event.key === 'End') go(lines.length - 1)
    else if (!line) return
    else if (event.key === inwards && line.file.isDirectory) {
      if (expanded.has(line.file.path)) go(place + 1)
      else setExpanded(line.file.path, true)
    } else if (event.key === outwards) {
      if (line.file.isDirectory && expanded.has(line.file.path)) setExpanded(line.file.path, false)
      else if (line.depth > 0) setReached(pathDirName(line.file.path))
    } else if (event.key === 'Enter' || event.key === ' ') {
      if (protectionOf(line.file.path) === 'locked') void askForProtection('access', line.file.path)
      else if (line.file.isDirectory) setExpanded(line.file.path, !expanded.has(line.file.path))
      // The space bar only looks: the keyboard stays in the tree.
      else if (event.key === ' ') openNote(line.file.path)
      else openToWrite(line.file.path, event.ctrlKey)
    } else if (event.key === 'F2') rename(line.file.path)
    else if (event.key === 'Delete') void deleteNote(line.file.path)
    else return
    event.preventDefault()
  }

  if (index && !lines.length)
    return (
      <div className="tree">
        <EmptyState icon={FolderOpen} title="An empty folder">
          Your first note begins with the plus at the top
        </EmptyState>
      </div>
    )
  return (
    <VirtualList
      className="tree"
      role="tree"
      aria-label="Notes"
      tabIndex={0}
      aria-activedescendant={place >= 0 ? `line-${place}` : undefined}
      items={lines}
      keyOf={({ file }) => file.path}
      reveal={place}
      onKeyDown={onKeyDown}
      onFocus={() => setReached((old) => old ?? active)}
    >
      {(line, number) => {
        const { file, depth } = line
        const open = expanded.has(file.path)
        const { icon, kind } = fileKind(file, open)
        const selected = file.path === active
        return (
          <TreeRow
            id={`line-${number}`}
            name={displayName(file.path)}
            depth={depth}
            icon={icon}
            kind={selected ? 'var(--accent-text)' : kind}
            expanded={file.isDirectory ? open : undefined}
            selected={selected}
            reached={number === place}
            onClick={(event) => press(line, event)}
            onContextMenu={(event) => openMenu(line, event)}
            onRename={
              renaming === file.path
                ? (name) => {
                    rename(null)
                    if (name) void renameNote(file.path, name)
                  }
                : undefined
            }
          />
        )
      }}
    </VirtualList>
  )
}
