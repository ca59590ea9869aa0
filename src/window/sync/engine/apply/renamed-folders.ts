import type { VaultFiles } from './vault-files.ts'

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
export const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/'))

/**
 * Only files are received, so a folder that another device has renamed shows in them: they keep their names in a folder
 * that did not exist here. The one that they leave is removed once it is empty.
 */
export class RenamedFolders {
  /** Whether the folders that received files go into have come with them. */
  readonly #isNew = new Map<string, boolean>()
  /** Old paths with the new ones, as long as the old folder is there. */
  readonly #renamed = new Map<string, string>()
  /** Files have left such a folder. */
  #isDue = false

  /** Before a file gets its place. */
  async prepare(files: VaultFiles, target: string): Promise<void> {
    for (let folder = folderOf(target); folder && !this.#isNew.has(folder); folder = folderOf(folder)) {
      const exists = await files.exists(folder)
      this.#isNew.set(folder, !exists)
      if (exists) return
    }
  }

  /** After a file has moved. */
  follow(source: string, target: string): void {
    let [from, to] = [source, target]
    while (nameOf(from) === nameOf(to)) {
      ;[from, to] = [folderOf(from), folderOf(to)]
      if (!from || !(this.#isNew.get(to) || this.#renamed.get(from) === to)) return
      this.#renamed.set(from, to)
      this.#isDue = true
    }
  }

  /** When all received files are in place. Further ones of a large folder may come later. */
  async settle(withFiles: (work: (files: VaultFiles) => Promise<void>) => Promise<void>): Promise<void> {
    this.#isNew.clear()
    if (!this.#isDue) return
    this.#isDue = false
    const deepestFirst = [...this.#renamed.keys()].toSorted((one, other) => other.length - one.length)
    await withFiles(async (files) => {
      for (const folder of deepestFirst) if (await files.removeEmptyFolder(folder)) this.#renamed.delete(folder)
    })
  }
}
