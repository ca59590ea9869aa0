import { forwardSlashPath, withoutNoteSuffix } from '#shared/paths/index.ts'
import { TextMap } from '../lib/text-map.ts'

interface NamedFile {
  name: string
  path: string
}

export type KnownNames = Pick<NoteNames, 'has'>

/** The vault's files by the names that links give them, in lower case. */
export class NoteNames<File extends NamedFile = NamedFile> {
  readonly #files = new TextMap<File[]>()

  add(file: File): void {
    const key = withoutNoteSuffix(file.name).toLowerCase()
    const namesakes = this.#files.get(key)
    if (namesakes) namesakes.push(file)
    else this.#files.set(key, [file])
  }

  remove(file: File): void {
    const key = withoutNoteSuffix(file.name).toLowerCase()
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
    const name = wanted.slice(wanted.lastIndexOf('/') + 1)
    const isMeant = ({ path }: File) =>
      [path, withoutNoteSuffix(path)].some((one) => one.toLowerCase().endsWith(wanted))
    return this.filesNamed(withoutNoteSuffix(name)).find(isMeant) ?? this.filesNamed(name).find(isMeant)
  }
}
