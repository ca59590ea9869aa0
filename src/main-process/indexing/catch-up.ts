import { rm, writeFile } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import {
  clearSuspicion,
  getTransactionScope,
  type IndexDatabase,
  onFileFailure,
  renewWordIndex,
  suspectDamage,
} from '../database/index.ts'

const RETRY_MS = 5000
/** With this much space, the index can go on for a while, and not just with its next note. */
const ENOUGH_ROOM = 16 * 1024 * 1024

interface Options {
  index: Pick<IndexDatabase, 'getDb'>
  /**
   * Called once when the disk is full, and once when there is space again. By then, the index lacks all changes made in
   * between.
   */
  tell(news: { isFull: boolean }): void
  isWordIndexSound(): Promise<boolean>
  /** Returns whether the words of the chunks were damaged. */
  renewDamagedChunkWords(): Promise<boolean>
  retryMs?: number
}

/** Tries to write a file, since free space on the disk says little if each user has a quota. */
async function hasRoom(file: string): Promise<boolean> {
  try {
    await writeFile(file, Buffer.alloc(ENOUGH_ROOM))
    return true
  } catch {
    return false
  } finally {
    await rm(file, { force: true }).catch(() => {})
  }
}

/** Handles the failures that no single write can repair: a full disk and a damaged file. */
export function watchIndexFile({
  index,
  tell,
  isWordIndexSound,
  renewDamagedChunkWords,
  retryMs = RETRY_MS,
}: Options): void {
  const connection = index.getDb()
  let isFull = false
  let isSuspect = false

  async function waitForRoom(): Promise<void> {
    isFull = true
    tell({ isFull })
    do await delay(retryMs, undefined, { ref: false })
    while (connection.open && !(await hasRoom(`${connection.name}-room`)))
    isFull = false
    if (connection.open) tell({ isFull })
  }

  /** Rebuilds damaged word indexes at once. The next start checks the file for all other damage. */
  async function lookForDamage(): Promise<void> {
    isSuspect = true
    suspectDamage(connection.name)
    const wereChunksDamaged = await renewDamagedChunkWords()
    if (!wereChunksDamaged) {
      if (await isWordIndexSound()) return
      console.error('[Database] The word index is damaged. It is made anew from the notes.')
      await getTransactionScope(connection).step(() => renewWordIndex(connection))
    }
    clearSuspicion(connection.name)
    isSuspect = false
    if (!wereChunksDamaged) tell({ isFull: false })
  }

  onFileFailure(connection, (failure) => {
    if (failure === 'full' && !isFull) void waitForRoom()
    if (failure === 'damaged' && !isSuspect)
      lookForDamage().catch((error) => console.error('[Database] The word index could not be made anew:', error))
  })
}
