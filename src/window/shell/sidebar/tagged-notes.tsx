import { useMemo } from 'react'
import { notesController } from '#core/notes/index.ts'
import { appStore, vaultTree } from '#core/workspace/index.ts'
import { fileKindStyle, Row, VirtualList } from '#core/ui/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { stripNoteExtension } from './file-tree-row.tsx'

/** Returns the name under which the tree shows the file. */
export const shortName = (path: string) => stripNoteExtension(pathBaseName(path))

/** Returns the folder of a note, relative to the vault. */
export const folderInVault = (path: string, vaultPath: string | null) =>
  path.slice((vaultPath ?? '').length + 1, Math.max(0, path.lastIndexOf('/')))

/** Replaces the tree while a tag is chosen. */
export function TaggedNotes({ height }: { height?: number }) {
  const paths = appStore((state) => state.tagNotePaths)
  const vaultPath = appStore((state) => state.vaultPath)
  const { index, version } = vaultTree()
  // eslint-disable-next-line react/exhaustive-deps
  const known = useMemo(() => paths.filter((path) => index?.find(path)), [paths, index, version])
  return (
    <VirtualList
      className="sidebar-tree tagged"
      data-file-tree
      data-tour-target="file-tree"
      style={height === undefined ? undefined : { flex: '0 1 auto', height }}
      items={known}
      rowHeight="calc(var(--row) * 2 - 6px)"
      keyOf={(path) => path}
    >
      {(path) => (
        <Row
          className="tall"
          icon={fileKindStyle(path).Icon}
          note={folderInVault(path, vaultPath)}
          onClick={() => notesController.open(path, 'read', false, 'sidebar')}
        >
          {shortName(path)}
        </Row>
      )}
    </VirtualList>
  )
}
