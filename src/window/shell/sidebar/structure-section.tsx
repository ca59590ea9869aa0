import { Check, ChevronDown, FoldVertical, Tag, UnfoldVertical, X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { tagsController } from '#core/tags/index.ts'
import { useTranslation } from '#core/language/index.ts'
import { appStore, uiStore, vaultTree } from '#core/workspace/index.ts'
import { Chip, Icon, IconButton } from '#core/ui/index.ts'
import { useShell } from '../shell-store.ts'
import { FileTree } from './file-tree.tsx'
import { HeightGrip, UNTOUCHED_HEIGHT } from './grips.tsx'
import { clearSelection, sidebarStore } from './sidebar-store.ts'
import { TaggedNotes } from './tagged-notes.tsx'

const number = new Intl.NumberFormat()

function Heading() {
  const { t } = useTranslation('sidebar')
  const isOpen = sidebarStore((state) => state.isStructureOpen)
  const selected = sidebarStore((state) => state.selected.size)
  const count = vaultTree(({ index }) => index?.fileCount ?? 0)
  const expandAll = () => useShell.setState({ expanded: new Set(vaultTree.getState().index?.folderPaths()) })
  return (
    <div className="section">
      <button
        type="button"
        className={`fold ${isOpen ? '' : 'folded'}`}
        aria-expanded={isOpen}
        onClick={() => sidebarStore.setState({ isStructureOpen: !isOpen })}
      >
        <b>{t('structure')}</b>
        <Icon of={ChevronDown} />
      </button>
      {count > 0 && <span className="number">{count === 1 ? '1 file' : `${number.format(count)} files`}</span>}
      {selected > 0 && (
        <span className="chip picked-count">
          <Icon of={Check} />
          {number.format(selected)}
          <button type="button" aria-label="Clear selection" data-tip="Clear selection" onClick={clearSelection}>
            <Icon of={X} />
          </button>
        </span>
      )}
      {isOpen && (
        <span className="near end">
          <IconButton icon={UnfoldVertical} label={t('expandAllFolders')} onClick={expandAll} />
          <IconButton
            icon={FoldVertical}
            label={t('collapseAllFolders')}
            onClick={() => useShell.setState({ expanded: new Set() })}
          />
        </span>
      )}
    </div>
  )
}

/** Shows the file tree, or the notes of the chosen tag. */
export function StructureSection({ inDrawer }: { inDrawer?: boolean }) {
  const isOpen = sidebarStore((state) => state.isStructureOpen)
  const activeTag = appStore((state) => state.activeTag)
  const isFiltered = appStore((state) => state.activeTag !== null && state.tagNotePaths.length > 0)
  const storedHeight = uiStore((state) => state.fileTreeHeight)
  const section = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!activeTag) return
    sidebarStore.setState({ isStructureOpen: true })
    const frame = requestAnimationFrame(() => section.current?.scrollIntoView({ behavior: 'smooth', block: 'nearest' }))
    return () => cancelAnimationFrame(frame)
  }, [activeTag])

  const height = inDrawer || storedHeight === UNTOUCHED_HEIGHT ? undefined : storedHeight
  return (
    <div className="sidebar-structure" ref={section}>
      <Heading />
      {activeTag && (
        <div className="active-tag">
          <Chip icon={Tag} onRemove={() => void tagsController.setActiveTag(null)}>
            {activeTag}
          </Chip>
        </div>
      )}
      {isOpen && (isFiltered ? <TaggedNotes height={height} /> : <FileTree height={height} />)}
      {isOpen && !inDrawer && <HeightGrip />}
    </div>
  )
}
