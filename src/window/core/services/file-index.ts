import { isVaultContentFile, pathDirName } from '#shared/paths/index.ts'

/** What the tree knows of a file or folder. */
export interface VaultFile {
  name: string
  path: string
  isDirectory: boolean
  modified: number
}

const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

const inOrder = (one: VaultFile, other: VaultFile) =>
  Number(other.isDirectory) - Number(one.isDirectory) || names.compare(one.name, other.name) || Number(one.path > other.path) - Number(one.path < other.path)

/** Where the file stands in a sorted folder, or belongs: a new one is put in without sorting all again. */
function placeOf(file: VaultFile, sorted: VaultFile[]): number {
  let low = 0
  let high = sorted.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (inOrder(sorted[middle]!, file) < 0) low = middle + 1
    else high = middle
  }
  return low
}

interface Folder {
  children: Map<string, VaultFile>
  /** Made when somebody looks, since most folders of a large vault stay closed. */
  sorted?: VaultFile[]
}

/** The vault's files by folder. Changes cost as much as the folder that they touch, not as the vault. */
export class FileIndex {
  #folders = new Map<string, Folder>()
  #files = new Map<string, VaultFile>()
  #fileCount = 0
  readonly root: string

  constructor(root: string, files: Iterable<VaultFile> = []) {
    this.root = root
    for (const file of files) this.add(file)
  }

  /** Without folders. */
  get fileCount(): number {
    return this.#fileCount
  }

  find(path: string): VaultFile | undefined {
    return this.#files.get(path)
  }

  folderPaths(): string[] {
    return [...this.#files.values()].flatMap((file) => (file.isDirectory ? [file.path] : []))
  }

  /** The note that a link means: by its name, or by the end of its path. */
  findNamed(name: string): VaultFile | undefined {
    const end = `/${name.toLowerCase()}`
    for (const file of this.#files.values()) {
      if (file.isDirectory) continue
      const path = file.path.toLowerCase()
      if (path.endsWith(end) || (path.startsWith(end, path.length - end.length - 3) && path.endsWith('.md'))) return file
    }
    return undefined
  }

  add(file: VaultFile) {
    if (file.path === this.root || !file.path.startsWith(`${this.root}/`)) return
    if (file.path.slice(this.root.length).includes('/.') || !(file.isDirectory || isVaultContentFile(file.path))) return
    const folderPath = pathDirName(file.path)
    if (folderPath !== this.root && !this.#files.has(folderPath))
      this.add({ name: folderPath.slice(folderPath.lastIndexOf('/') + 1), path: folderPath, isDirectory: true, modified: file.modified })
    const folder = this.#folder(folderPath)
    const known = this.#files.get(file.path)
    if (known && known.isDirectory !== file.isDirectory) this.remove(file.path)
    if (!file.isDirectory && !this.#files.has(file.path)) this.#fileCount++
    this.#files.set(file.path, file)
    folder.children.set(file.path, file)
    if (folder.sorted) folder.sorted.splice(placeOf(file, folder.sorted), known?.isDirectory === file.isDirectory ? 1 : 0, file)
  }

  remove(path: string) {
    const file = this.#files.get(path)
    if (!file) return
    for (const child of this.#folders.get(path)?.children.keys() ?? []) this.remove(child)
    this.#folders.delete(path)
    this.#files.delete(path)
    if (!file.isDirectory) this.#fileCount--
    const folder = this.#folder(pathDirName(path))
    folder.children.delete(path)
    folder.sorted?.splice(placeOf(file, folder.sorted), 1)
  }

  rename(oldPath: string, newPath: string) {
    const file = this.#files.get(oldPath)
    if (!file || oldPath === newPath) return
    const inside = [...(this.#folders.get(oldPath)?.children.keys() ?? [])]
    this.add({ ...file, path: newPath, name: newPath.slice(newPath.lastIndexOf('/') + 1) })
    for (const child of inside) this.rename(child, newPath + child.slice(oldPath.length))
    this.remove(oldPath)
  }

  /** Folders first, then by name as people count: 2 before 10. */
  childrenOf(path: string): readonly VaultFile[] {
    const folder = this.#folders.get(path)
    if (!folder) return []
    return (folder.sorted ??= [...folder.children.values()].sort(inOrder))
  }

  #folder(path: string): Folder {
    let folder = this.#folders.get(path)
    if (!folder) this.#folders.set(path, (folder = { children: new Map() }))
    return folder
  }
}

export interface TreeLine {
  file: VaultFile
  depth: number
}

/** The lines of the tree as they stand below each other. */
export function treeLines(index: FileIndex, expanded: ReadonlySet<string>): TreeLine[] {
  const lines: TreeLine[] = []
  const walk = (folder: string, depth: number) => {
    for (const file of index.childrenOf(folder)) {
      lines.push({ file, depth })
      if (file.isDirectory && expanded.has(file.path)) walk(file.path, depth + 1)
    }
  }
  walk(index.root, 0)
  return lines
}
