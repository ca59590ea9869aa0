import {
  foldPathText,
  forwardSlashPath,
  pathDirName,
  safeFileName,
  stripLockedSuffix,
  withoutNoteSuffix,
} from '#shared/paths/index.ts'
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

interface Meaning<File> {
  file: File | undefined
  /** For links without a folder: in the folder of the note that holds the link comes its own file. */
  byFolder: ReadonlyMap<string, File>
}

/** What became of the link when a note was made from it: a file can't be called "Book: Dune". */
const asFileNames = (written: string) => [
  written.split('/').map(safeFileName).join('/'),
  `/${safeFileName(written.slice(1))}`,
]

/** The vault's files by the names that links give them, in lower case. */
export class NoteNames<File extends NamedFile = NamedFile> {
  readonly #files = new TextMap<File[]>()
  /** What links mean: thousands of notes may have one name, and each drawing of the link asks. */
  readonly #found = new Map<string, Meaning<File>>()
  readonly #hasFolder: (end: string) => boolean

  /** `hasFolder` tells whether the path of a folder ends so, in lower case. */
  constructor(hasFolder: (end: string) => boolean = () => false) {
    this.#hasFolder = hasFolder
  }

  /** Folders have come or gone. */
  foldersChanged(): void {
    this.#found.clear()
  }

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

  all(): readonly string[] {
    return this.#files.keys()
  }

  filesNamed(lowerName: string): readonly File[] {
    return this.#files.get(lowerName) ?? []
  }

  /**
   * The file that a link means: by its name, or by the end of its path. Of several the one written in the same way; for
   * a link without a folder first the one beside the note that holds it. A folder that isn't there was renamed or moved:
   * its file is found if no other has the name.
   */
  find(target: string, notePath?: string | null): File | undefined {
    const path = forwardSlashPath(target.trim())
    const written = `/${composed(path).replace(/^(?:\.{0,2}\/)+/, '')}`
    let meaning = this.#found.get(written)
    if (!meaning) {
      meaning = this.#meaningOf(written)
      for (const name of meaning.file ? [] : asFileNames(written))
        if (!meaning.file && name !== written) meaning = this.#meaningOf(name)
      if (!meaning.file) meaning = this.#meaningElsewhere(written)
      this.#found.set(written, meaning)
    }
    const beside = notePath && !path.includes('/') ? meaning.byFolder.get(pathDirName(notePath)) : undefined
    return beside ?? meaning.file
  }

  #meaningElsewhere(written: string): Meaning<File> {
    const nameStart = written.lastIndexOf('/')
    const { file, byFolder } = this.#meaningOf(written.slice(nameStart))
    const isMeant = nameStart > 0 && byFolder.size === 1 && !this.#hasFolder(written.slice(0, nameStart).toLowerCase())
    return { file: isMeant ? file : undefined, byFolder: new Map() }
  }

  #meaningOf(written: string): Meaning<File> {
    const wanted = written.toLowerCase()
    const name = wanted.slice(wanted.lastIndexOf('/') + 1)
    const meantOf = (key: string) =>
      this.filesNamed(key).filter(({ path }) => spellingsOf(path).some((one) => one.toLowerCase().endsWith(wanted)))
    let meant = meantOf(linkName(name))
    if (!meant.length) meant = meantOf(name)
    const isWrittenSo = ({ path }: File) => spellingsOf(path).some((one) => one.endsWith(written))
    const byFolder = new Map<string, File>()
    for (const file of meant) {
      const folder = pathDirName(file.path)
      if (!byFolder.has(folder) || isWrittenSo(file)) byFolder.set(folder, file)
    }
    return { file: meant.find(isWrittenSo) ?? meant[0], byFolder }
  }

  /** Where a link leads. A "#" in it may belong to the note's name; else a heading or a block follows. */
  locate(target: string, notePath?: string | null): { file: File; anchor: string } | undefined {
    for (const end of [target.length, target.lastIndexOf('#'), target.indexOf('#')]) {
      const file = end > 0 ? this.find(target.slice(0, end), notePath) : undefined
      if (file) return { file, anchor: target.slice(end + 1).trim() }
    }
    return undefined
  }
}
