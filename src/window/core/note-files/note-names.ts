import { foldPathText, forwardSlashPath, stripLockedSuffix, withoutNoteSuffix } from '#shared/paths/index.ts'
import { TextMap } from '../lib/text-map.ts'

interface NamedFile {
  name: string
  path: string
}

/** A note keeps its links when it is protected. */
export const linkName = (path: string) => withoutNoteSuffix(stripLockedSuffix(path))

/** Some systems write "ü" as two signs in names, while people type one. */
const composed = (text: string) => text.normalize('NFC')
const keyOf = (name: string) => foldPathText(linkName(name))

/** All that a link may call the file. */
const spellingsOf = (path: string) => [path, stripLockedSuffix(path), linkName(path)].map(composed)

/** The vault's files by the names that links give them, in lower case. */
export class NoteNames<File extends NamedFile = NamedFile> {
  readonly #files = new TextMap<File[]>()
  /** What links with a folder mean: thousands of notes may have one name, and each drawing of the link asks. */
  readonly #found = new Map<string, File | undefined>()

  add(file: File): void {
    this.#found.clear()
    const key = keyOf(file.name)
    const namesakes = this.#files.get(key)
    if (namesakes) namesakes.push(file)
    else this.#files.set(key, [file])
  }

  remove(file: File): void {
    this.#found.clear()
    const key = keyOf(file.name)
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

  /** The file that a link means: by its name, or by the end of its path. Of several the one written in the same way. */
  find(target: string): File | undefined {
    const written = `/${composed(forwardSlashPath(target.trim())).replace(/^(?:\.{0,2}\/)+/, '')}`
    if (this.#found.has(written)) return this.#found.get(written)
    const wanted = written.toLowerCase()
    const name = wanted.slice(wanted.lastIndexOf('/') + 1)
    const meantOf = (key: string) =>
      this.filesNamed(key).filter(({ path }) => spellingsOf(path).some((one) => one.toLowerCase().endsWith(wanted)))
    let meant = meantOf(linkName(name))
    if (!meant.length) meant = meantOf(name)
    const file = meant.find(({ path }) => spellingsOf(path).some((one) => one.endsWith(written))) ?? meant[0]
    if (meant.length > 1 || name.length < wanted.length - 1) this.#found.set(written, file)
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
