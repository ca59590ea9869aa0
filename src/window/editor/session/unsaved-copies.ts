/** What turns the text of a file into that of the editor. */
export interface TypedChange {
  from: number
  to: number
  insert: string
}

interface UnsavedCopy extends TypedChange {
  /** Tells the text on which it was typed. */
  typedOn: string
}

/**
 * Tells versions of a note apart well enough: where two are taken for one, the change still finds its place. Runs while
 * the user types, so a long text is only sampled.
 */
function fingerprint(text: string): string {
  const step = Math.max(1, text.length >> 12)
  let hash = 0
  for (let index = 0; index < text.length; index += step)
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193) + index
  return `${text.length}-${hash}`
}

const STORE = 'texts'

let opened: Promise<IDBDatabase> | undefined
/** Most notes have none, and needn't wait for an answer. */
let known: Promise<Set<string>> | undefined

const answerOf = <Answer>(request: IDBRequest<Answer>) =>
  new Promise<Answer>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

function open(): Promise<IDBDatabase> {
  if (opened) return opened
  const request = indexedDB.open('yorv-unsaved-notes', 1)
  request.onupgradeneeded = () => request.result.createObjectStore(STORE)
  return (opened = answerOf(request))
}

const store = async (mode: IDBTransactionMode) => (await open()).transaction(STORE, mode).objectStore(STORE)
const paths = () =>
  (known ??= store('readonly').then(async (texts) => new Set((await answerOf(texts.getAllKeys())) as string[])))

const warn = (error: unknown) => console.warn('[Editor] unsaved copy failed:', error)

/**
 * Texts that wait to be saved, kept where they survive a page that crashes and a program that is killed. Failing costs
 * only this second safety, so nobody has to care.
 */
export const unsavedCopies = {
  /** Opening the store takes longer than reading a note. */
  prepare: (): void => void paths().catch(warn),
  async keep(path: string, typedOn: string, change: TypedChange): Promise<void> {
    try {
      const copy: UnsavedCopy = { ...change, typedOn: fingerprint(typedOn) }
      ;(await paths()).add(path)
      await answerOf((await store('readwrite')).put(copy, path))
    } catch (error) {
      warn(error)
    }
  },
  async forget(path: string): Promise<void> {
    try {
      if (!(await paths()).delete(path)) return
      await answerOf((await store('readwrite')).delete(path))
    } catch (error) {
      warn(error)
    }
  },
  /** The change that was typed, and whether it was on this text. */
  async find(path: string, text: string): Promise<{ change: TypedChange; fits: boolean } | undefined> {
    try {
      if (!(await paths()).has(path)) return undefined
      const copy = (await answerOf((await store('readonly')).get(path))) as UnsavedCopy | undefined
      if (!copy) return undefined
      const { typedOn, ...change } = copy
      return { change, fits: typedOn === fingerprint(text) }
    } catch (error) {
      warn(error)
      return undefined
    }
  },
}
