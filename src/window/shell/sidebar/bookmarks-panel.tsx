import { Bookmark, Search, Star, X } from 'lucide-react'
import { useMemo } from 'react'
import { appStore, bookmarksController, vaultTree, focusedPath } from '#core/workspace/index.ts'
import { notesController } from '#core/notes/index.ts'
import { shellController } from '#core/platform/index.ts'
import { useTranslation } from '#core/language/index.ts'
import { EmptyState, Icon, IconButton, Row, TextField } from '#core/ui/index.ts'
import { isBelow } from '#shared/paths/index.ts'
import { foldSearchText } from '#shared/search/index.ts'
import { protectionOf } from '../protected-items/protected-item-layer.tsx'
import { sidebarStore } from './sidebar-store.ts'
import { folderInVault, shortName } from './tagged-notes.tsx'

export function BookmarksPanel() {
  const { t } = useTranslation('sidebar')
  const all = appStore((state) => state.bookmarks)
  const vaultPath = appStore((state) => state.vaultPath)
  const bookmarks = useMemo(() => all.filter((path) => isBelow(path, vaultPath ?? '')), [all, vaultPath])
  const active = appStore(focusedPath)
  const { index, version } = vaultTree()
  const filter = sidebarStore((state) => state.bookmarkFilter)
  const shown = useMemo(() => {
    const text = foldSearchText(filter)
    return bookmarks.filter((path) => {
      const name = index?.find(path)?.name
      return name !== undefined && foldSearchText(name).includes(text)
    })
    // eslint-disable-next-line react/exhaustive-deps
  }, [bookmarks, filter, index, version])

  return (
    <div className="sidebar-bookmarks">
      <div className="section">
        <Icon of={Star} solid className="star" />
        <b>{t('bookmarks')}</b>
        <span className="number">{bookmarks.length}</span>
      </div>
      {bookmarks.length ? (
        <div className="search-field">
          <TextField
            label="Filter bookmarks"
            placeholder="Filter bookmarks..."
            icon={Search}
            clearable
            value={filter}
            onChange={(text) => sidebarStore.setState({ bookmarkFilter: text })}
          />
        </div>
      ) : (
        <EmptyState icon={Bookmark} title={t('noBookmarks')}>
          {t('noBookmarksHint')}
        </EmptyState>
      )}
      <div className="sidebar-hits">
        {shown.map((path) => (
          <div key={path} className="sidebar-bookmark near-here">
            <Row
              className="tall"
              icon={Star}
              note={folderInVault(path, vaultPath)}
              chosen={path === active}
              onClick={() => notesController.open(path, 'read', false, 'sidebar')}
              onContextMenu={(event) => {
                event.preventDefault()
                shellController.showContextMenu(path, false, protectionOf(path))
              }}
            >
              {shortName(path)}
            </Row>
            <IconButton
              small
              icon={X}
              className="near"
              label="Remove bookmark"
              onClick={() => void bookmarksController.toggle(path)}
            />
          </div>
        ))}
      </div>
    </div>
  )
}
