import { isBelow, isLockedFilePath, isVaultContentFile } from '#shared/paths/index.ts'
import { foldName, NoteNames } from './note-names.ts'
import { once } from '../lib/once.ts'

/** What the file tree needs to know of a file or folder. */
export interface VaultFile {
  name: string
  path: string
  isDirectory: boolean
}

export interface TreeLine {
  file: VaultFile
  depth: number
}

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/'))

export const vaultFileOf = ({ path, isDirectory }: Omit<VaultFile, 'name'>): VaultFile => ({
  name: nameOf(path),
  path,
  isDirectory,
})

/** Compares names and treats digits as numbers, so that 2 comes before 10. */
export const nameCollator = once(() => new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }))

const inOrder = (one: VaultFile, other: VaultFile) =>
  Number(other.isDirectory) - Number(one.isDirectory) ||
  nameCollator().compare(one.name, other.name) ||
  Number(one.path > other.path) - Number(one.path < other.path)

/**
 * Returns the file's index in a sorted folder, or the index where it belongs. A new file is inserted there, so that the
 * folder needn't be sorted again.
 */
function placeOf(file: VaultFile, sorted: TreeLine[]): number {
  let low = 0
  let high = sorted.length
  // Most files are added in their order.
  if (high && inOrder(sorted[high - 1]!.file, file) < 0) return high
  while (low < high) {
    const middle = (low + high) >> 1
    if (inOrder(sorted[middle]!.file, file) < 0) low = middle + 1
    else high = middle
  }
  return low
}

/** Finds the vault's files by folder and by name. A change takes time in proportion to its folder, not to the vault. */
export class FileIndex {
  /** The contents of each folder, always sorted. Sorting only when a folder is shown would block the window. */
  #folders = new Map<string, TreeLine[]>()
  #files = new Map<string, VaultFile>()
  readonly root: string
  readonly names = new NoteNames<VaultFile>((end) => this.folderPaths().some((path) => foldName(path).endsWith(end)))

  constructor(root: string, files: Iterable<VaultFile> = []) {
    this.root = root
    this.#folders.set(root, [])
    for (const file of files) this.add(file)
  }

  /** The number of files, without folders. */
  get fileCount(): number {
    return this.#files.size - (this.#folders.size - 1)
  }

  find(path: string): VaultFile | undefined {
    return this.#files.get(path)
  }

  folderPaths(): string[] {
    return [...this.#folders.keys()].slice(1)
  }

  /** `isLast` says that the file comes after all others in its folder. */
  add(file: VaultFile, isLast = false) {
    const { path, isDirectory } = file
    if (!isBelow(path, this.root) || path.includes('/.', this.root.length)) return
    if (!isDirectory && !isVaultContentFile(path)) return
    const known = this.#files.get(path)
    if (known?.isDirectory === isDirectory) return
    if (known) this.remove(path)
    const folderPath = folderOf(path)
    if (!this.#folders.has(folderPath)) this.add({ name: nameOf(folderPath), path: folderPath, isDirectory: true })
    const folder = this.#folders.get(folderPath)!
    const depth = folder[0]?.depth ?? folderPath.slice(this.root.length).split('/').length - 1
    folder.splice(isLast ? folder.length : placeOf(file, folder), 0, { file, depth })
    this.#files.set(path, file)
    if (!isDirectory) return this.names.add(file)
    this.#folders.set(path, [])
    this.names.foldersChanged()
  }

  remove(path: string) {
    const file = this.#files.get(path)
    if (!file) return
    const folder = this.#folders.get(folderOf(path))!
    folder.splice(placeOf(file, folder), 1)
    this.#forget(file)
  }

  rename(oldPath: string, newPath: string) {
    const file = this.#files.get(oldPath)
    if (!file || oldPath === newPath) return
    const copy = (moved: VaultFile, path: string) => {
      this.add({ ...moved, path, name: nameOf(path) })
      if (moved.isDirectory) for (const child of this.childrenOf(moved.path)) copy(child, `${path}/${child.name}`)
    }
    copy(file, newPath)
    this.remove(oldPath)
  }

  /** Returns a folder's contents: folders first, then files, each by name with digits as numbers. */
  linesOf(path: string): readonly TreeLine[] {
    return this.#folders.get(path) ?? []
  }

  lineOf(path: string): TreeLine | undefined {
    const [file, folder] = [this.#files.get(path), this.#folders.get(folderOf(path))]
    return file && folder?.[placeOf(file, folder)]
  }

  childrenOf(path: string): VaultFile[] {
    return this.linesOf(path).map(({ file }) => file)
  }

  #forget(file: VaultFile) {
    this.#files.delete(file.path)
    if (!file.isDirectory) return this.names.remove(file)
    for (const child of this.childrenOf(file.path)) this.#forget(child)
    this.#folders.delete(file.path)
    this.names.foldersChanged()
  }
}

/** Whether a protected folder contains files that anybody can read. Other devices and programs can add such files. */
export const hasOpenFile = (index: FileIndex, folder: string): boolean =>
  index
    .linesOf(folder)
    .some(({ file }) => (file.isDirectory ? hasOpenFile(index, file.path) : !isLockedFilePath(file.path)))

/** Returns the visible lines of the tree from top to bottom. */
export function treeLines(index: FileIndex, expanded: ReadonlySet<string>): TreeLine[] {
  const lines: TreeLine[] = []
  const walk = (folder: string) => {
    const inside = index.linesOf(folder)
    let at = 0
    for (; inside[at]?.file.isDirectory; at++) {
      lines.push(inside[at]!)
      if (expanded.has(inside[at]!.file.path)) walk(inside[at]!.file.path)
    }
    // Only files follow here. Checking each of them would take most of a frame.
    for (; at < inside.length; at++) lines.push(inside[at]!)
  }
  walk(index.root)
  return lines
}
