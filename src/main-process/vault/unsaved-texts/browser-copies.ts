import { existsSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { browserProfile } from '../../folders.ts'
import type { UnsavedTexts } from './unsaved-texts.ts'

// Earlier versions kept unsaved texts in the browser's database, and let the browser cache the vault's pictures. Since
// deleted data stays in the browser's files for long, these are deleted after the texts are taken out and the browser
// has ended.

const storeIn = (dataFolder: string, name: string) => join(browserProfile(dataFolder), 'Default', name)
const TAKEN = 'IndexedDB/taken-over'

const inStore = (work: string) => `new Promise((resolve, reject) => {
  const opening = indexedDB.open('yorv-unsaved-notes', 1)
  opening.onupgradeneeded = () => opening.result.createObjectStore('texts')
  opening.onerror = () => reject(opening.error)
  opening.onsuccess = () => {
    const transaction = opening.result.transaction('texts', 'readwrite')
    const texts = transaction.objectStore('texts')
    const found = []
    transaction.oncomplete = () => (opening.result.close(), resolve(found))
    transaction.onabort = () => reject(transaction.error)
    ${work}
  }
})`

const READ = inStore(`texts.openCursor().onsuccess = ({ target: { result: cursor } }) => {
  if (!cursor) return
  found.push([cursor.key, JSON.stringify(cursor.value)])
  cursor.continue()
}`)
const CLEAR = inStore('texts.clear()')

export async function takeBrowserCopies(
  dataFolder: string,
  texts: Pick<UnsavedTexts, 'keep'>,
  evaluate: (script: string) => Promise<unknown>,
): Promise<void> {
  if (!existsSync(storeIn(dataFolder, 'IndexedDB')) || existsSync(storeIn(dataFolder, TAKEN))) return
  const found = (await evaluate(READ)) as [path: string, text: string][]
  for (const [path, text] of found) await texts.keep(path, text)
  await evaluate(CLEAR)
  writeFileSync(storeIn(dataFolder, TAKEN), '')
}

/** Must be called while no browser is running. */
export async function removeBrowserCopies(dataFolder: string): Promise<void> {
  if (!existsSync(storeIn(dataFolder, TAKEN))) return
  for (const name of ['Cache', 'IndexedDB']) await rm(storeIn(dataFolder, name), { recursive: true, force: true })
}
