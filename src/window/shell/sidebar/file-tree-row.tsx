import { EllipsisVertical, Lock, LockOpen, Star } from 'lucide-react'
import { memo, type MouseEvent } from 'react'
import { protectedFilesService } from '#core/notes/index.ts'
import { appStore, findNote, uiController, focusedPath, vaultTree } from '#core/workspace/index.ts'
import { noteLifecycleBucket, stripKnownNoteSuffix } from '#core/note-files/index.ts'
import { hasOpenFile, type VaultFile } from '#core/note-files/file-index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { Badge, fileKindStyle, Icon, IconButton, TreeRow } from '#core/ui/index.ts'
import { withoutNoteSuffix } from '#shared/paths/index.ts'
import { protectionOf, type ProtectionState } from '../protected-items/protected-item-layer.tsx'
import { useShell } from '../shell-store.ts'
import { keepName } from '../note-actions.ts'
import { folderIconFor } from './folder-icons.ts'
import { sidebarStore } from './sidebar-store.ts'
import { finishNaming } from './tree-actions.ts'
import { treeDrag } from './tree-drag.ts'

/** Returns the name as the tree shows it. */
export const stripNoteExtension = (name: string) => withoutNoteSuffix(name.replace(/\.yorv-lock$/i, ''))

function lockFolder(event: MouseEvent, path: string): void {
  event.stopPropagation()
  protectedFilesService.lock(path)
  uiController.showToast('Protected folder locked', 'success')
}

/** Says when a locked folder contains files that can be read all the same. */
function LockMark({ path }: { path: string }) {
  const isPartlyOpen = vaultTree(({ index }) => index !== null && hasOpenFile(index, path))
  if (!isPartlyOpen) return <Icon of={Lock} className="lock" />
  const tip = 'Some files in it can be read without the password. They are locked once you open the folder.'
  return (
    <span className="partly-open" role="img" aria-label={tip} data-tip={tip}>
      <Icon of={LockOpen} />
    </span>
  )
}

interface MarksProps {
  file: VaultFile
  isIdle: boolean
  protection: ProtectionState
}

function Marks({ file: { path, name, isDirectory }, isIdle, protection }: MarksProps) {
  const label = stripNoteExtension(name)
  const isBookmarked = appStore((state) => !isDirectory && state.bookmarks.includes(path))
  if (isDirectory && protection === 'unlocked') {
    return (
      <IconButton
        small
        icon={LockOpen}
        label="Lock protected folder"
        aria-label={`Lock ${label}`}
        tabIndex={-1}
        onClick={(event) => lockFolder(event, path)}
      />
    )
  }
  return (
    <>
      {isIdle && <Badge>idle</Badge>}
      {protection === 'locked' && <LockMark path={path} />}
      {isBookmarked && <Icon of={Star} solid className="star" />}
      {isNativeMobile() && (
        <IconButton
          className="actions"
          icon={EllipsisVertical}
          label={`Actions for ${label}`}
          onClick={(event) => {
            event.stopPropagation()
            sidebarStore.setState({ actionsOf: { path, isDirectory } })
          }}
        />
      )}
    </>
  )
}

export interface FileTreeRowProps {
  file: VaultFile
  depth: number
  /** The index of the row, by which the tree finds its entry. */
  number: number
  isReached: boolean
}

/** A row reads its own state from the stores, so that a change of one note renders only one row. */
export const FileTreeRow = memo(function FileTreeRow({ file, depth, number, isReached }: FileTreeRowProps) {
  const { path, name, isDirectory } = file
  const isActive = appStore((state) => focusedPath(state) === path)
  const isIdle = appStore((state) => {
    const note = isDirectory ? undefined : findNote(state.notes, path)
    return note !== undefined && noteLifecycleBucket(note) === 'idle'
  })
  const protection = appStore(() => protectionOf(path))
  const expanded = useShell((state) => isDirectory && state.expanded.has(path)) && protection !== 'locked'
  const isRenaming = sidebarStore((state) => state.renaming === path)
  const isSelected = sidebarStore((state) => state.selected.has(path))
  const drop = sidebarStore((state) =>
    state.dropFolder !== path ? '' : state.isFileDrag ? 'drop from-outside' : 'drop',
  )
  const folderIcon = sidebarStore((state) => (isDirectory ? state.folderIcons.get(path) : undefined))

  const label = stripNoteExtension(name)
  // Screen readers don't hear these from the row's colors and icons, since it has a name of its own.
  const states = [isSelected && 'selected', protection === 'locked' && 'locked', isIdle && 'idle'].filter(Boolean)
  const kind = isDirectory ? folderIconFor(folderIcon, expanded) : fileKindStyle(path)
  // Most entries are notes, so only other kinds have a colour.
  const isPlain = kind.color === 'var(--accent-primary)'
  return (
    <TreeRow
      id={`line-${number}`}
      data-path={path}
      aria-label={isDirectory ? `${label}, folder, ${expanded ? 'expanded' : 'collapsed'}` : label}
      aria-description={states.join(', ') || undefined}
      className={`${isIdle ? 'idle' : ''} ${isSelected ? 'picked' : ''} ${drop}`}
      name={isRenaming ? stripKnownNoteSuffix(name) : label}
      depth={depth}
      icon={kind.Icon}
      kind={isActive ? 'var(--accent-text)' : isPlain ? undefined : kind.color}
      expanded={isDirectory ? expanded : undefined}
      selected={isActive}
      reached={isReached}
      mark={isRenaming ? undefined : <Marks file={file} isIdle={isIdle} protection={protection} />}
      onRename={isRenaming ? (typed, gaveUp) => finishNaming(path, typed, gaveUp) : undefined}
      keepName={keepName(path)}
      draggable={!isRenaming && !isNativeMobile()}
      onDragStart={(event) => treeDrag.start(event, { path, isDirectory, name })}
      onDragEnd={treeDrag.end}
      onDragEnter={(event) => treeDrag.overRow(event, file)}
      onDragOver={(event) => treeDrag.overRow(event, file)}
      onDrop={(event) => treeDrag.dropOnRow(event, file)}
    />
  )
})
