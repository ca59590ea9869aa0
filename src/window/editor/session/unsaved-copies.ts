/** What was typed on which text of the file. */
export interface UnsavedCopy {
  text: string
  typedOn: string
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
const paths = () => (known ??= store('readonly').then(async (texts) => new Set((await answerOf(texts.getAllKeys())) as string[])))

const warn = (error: unknown) => console.warn('[Editor] unsaved copy failed:', error)

/**
 * Texts that wait to be saved, kept where they survive a page that crashes and a program that is killed. Failing costs
 * only this second safety, so nobody has to care.
 */
export const unsavedCopies = {
  async keep(path: string, copy: UnsavedCopy): Promise<void> {
    try {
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
  async find(path: string): Promise<UnsavedCopy | undefined> {
    try {
      if (!(await paths()).has(path)) return undefined
      return (await answerOf((await store('readonly')).get(path))) as UnsavedCopy | undefined
    } catch (error) {
      warn(error)
      return undefined
    }
  },
}
