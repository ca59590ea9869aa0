import { forwardSlashPath, stripLockedSuffix, withoutNoteSuffix } from '#shared/paths/index.ts'
import { TextMap } from '../lib/text-map.ts'

interface NamedFile {
  name: string
  path: string
}

/** A note keeps its links when it is protected. */
export const linkName = (path: string) => withoutNoteSuffix(stripLockedSuffix(path))

/** The vault's files by the names that links give them, in lower case. */
export class NoteNames<File extends NamedFile = NamedFile> {
  readonly #files = new TextMap<File[]>()
  /** What links with a folder mean: thousands of notes may have one name, and each drawing of the link asks. */
  readonly #found = new Map<string, File | undefined>()

  add(file: File): void {
    this.#found.clear()
    const key = linkName(file.name).toLowerCase()
    const namesakes = this.#files.get(key)
    if (namesakes) namesakes.push(file)
    else this.#files.set(key, [file])
  }

  remove(file: File): void {
    this.#found.clear()
    const key = linkName(file.name).toLowerCase()
    const left = this.#files.get(key)?.filter(({ path }) => path !== file.path)
    if (left?.length) this.#files.set(key, left)
    else this.#files.delete(key)
  }

  has(lowerName: string): boolean {
    return this.#files.get(lowerName) !== undefined
  }

  all(): readonly string[] {
    return this.#files.keys()
  }

  filesNamed(lowerName: string): readonly File[] {
    return this.#files.get(lowerName) ?? []
  }

  /** The file that a link means: by its name, or by the end of its path. */
  find(target: string): File | undefined {
    const wanted = `/${forwardSlashPath(target.trim()).toLowerCase()}`
    if (this.#found.has(wanted)) return this.#found.get(wanted)
    const name = wanted.slice(wanted.lastIndexOf('/') + 1)
    const isMeant = ({ path }: File) =>
      [path, stripLockedSuffix(path), linkName(path)].some((one) => one.toLowerCase().endsWith(wanted))
    const file = this.filesNamed(linkName(name)).find(isMeant) ?? this.filesNamed(name).find(isMeant)
    if (name.length < wanted.length - 1) this.#found.set(wanted, file)
    return file
  }

  /** Where a link leads. A "#" in it may belong to the note's name; else a heading or a block follows. */
  locate(target: string): { file: File; anchor: string } | undefined {
    for (const end of [target.length, target.lastIndexOf('#'), target.indexOf('#')]) {
      const file = end > 0 ? this.find(target.slice(0, end)) : undefined
      if (file) return { file, anchor: target.slice(end + 1).trim() }
    }
    return undefined
  }
}
