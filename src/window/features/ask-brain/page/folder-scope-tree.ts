import type { NoteRecord } from '#core/note-files/index.ts'

export interface FolderNode {
  name: string
  path: string
  children: FolderNode[]
}

/** The folders of the vault as a tree, without hidden ones. */
export function buildFolderScopeTree(
  notes: readonly Pick<NoteRecord, 'path' | 'isDirectory'>[],
  vaultPath: string | null,
): FolderNode[] {
  if (!vaultPath) return []
  const paths = notes.flatMap(({ path, isDirectory }) => (isDirectory ? [path] : [])).sort()
  const top: FolderNode[] = []
  const known = new Map<string, FolderNode>()
  for (const path of paths) {
    if (path.includes('/.', vaultPath.length)) continue
    const end = path.lastIndexOf('/')
    const node = { name: path.slice(end + 1), path, children: [] }
    known.set(path, node)
    const siblings = known.get(path.slice(0, end))?.children ?? top
    siblings.push(node)
  }
  return top
}
