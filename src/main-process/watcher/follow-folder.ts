import { readdir, realpath, stat } from 'node:fs/promises'
import { type FileTrouble, fileTrouble } from '#shared/files/index.ts'
import { findInnerDisks, isDiskAway, untilAnswers } from '../vault/files/index.ts'

const LOOK_MS = 2000
/** While the folder is gone. */
const SOON_MS = 500

interface Options {
  /** From now on nothing is heard of the folder; it may be back already. */
  onLost(): void
  /** It is not back at once. Called once. */
  onMissing(trouble: FileTrouble): void
  /**
   * A folder with something in it is there again, perhaps another one. Or it is still there, but a folder in it has got or
   * lost a disk of its own. Nothing is followed from then on.
   */
  onReturned(wasGone: boolean): void
}

async function identityOf(folder: string): Promise<string | null> {
  await untilAnswers(folder)
  try {
    const { dev, ino, birthtimeNs } = await stat(folder, { bigint: true })
    return [dev, ino, birthtimeNs, await realpath(folder)].join(':')
  } catch {
    return null
  }
}

/** A disk that was taken out leaves an empty folder, or none. */
export async function holdsNotes(folder: string): Promise<boolean> {
  await untilAnswers(folder)
  if (isDiskAway(folder)) return false
  const names = await readdir(folder).catch((): string[] => [])
  return names.some((name) => !name.startsWith('.'))
}

async function troubleOf(folder: string): Promise<FileTrouble> {
  try {
    if (isDiskAway(folder)) return 'disk away'
    await readdir(folder)
    return 'vault gone'
  } catch (error) {
    return fileTrouble(error)
  }
}

async function innerDisksOf(folder: string): Promise<string> {
  const root = await realpath(folder).catch(() => folder)
  return findInnerDisks(root).join('\n')
}

/** Notices when a disk is taken out or a folder replaced, of which watchers of files hear nothing or too little. */
export function followFolder(folder: string, { onLost, onMissing, onReturned }: Options) {
  const first = identityOf(folder)
  const disks = innerDisksOf(folder)
  let state: 'there' | 'lost' | 'missing' | 'closed' = 'there'
  let timer: NodeJS.Timeout
  lookAfter(LOOK_MS)

  function lookAfter(wait: number): void {
    // Fails only if the program ends while the disk is silent.
    timer = setTimeout(() => void look().catch(() => lookAfter(LOOK_MS)), wait).unref()
  }

  function close(): void {
    state = 'closed'
    clearTimeout(timer)
  }

  function lose(): void {
    if (state !== 'there') return
    state = 'lost'
    clearTimeout(timer)
    lookAfter(SOON_MS)
    onLost()
  }

  async function isThere(): Promise<boolean> {
    const [before, now] = await Promise.all([first, identityOf(folder)])
    if (now === null || now !== before || isDiskAway(folder)) lose()
    return state === 'there'
  }

  async function look(): Promise<void> {
    if (state === 'there') {
      if (!(await isThere())) return
      if ((await innerDisksOf(folder)) !== (await disks) && state === 'there') {
        close()
        return onReturned(false)
      }
    } else if (await holdsNotes(folder)) {
      if (state === 'closed') return
      close()
      return onReturned(true)
    } else if (state === 'lost') {
      state = 'missing'
      onMissing(await troubleOf(folder))
    }
    if (state !== 'closed') lookAfter(state === 'there' ? LOOK_MS : SOON_MS)
  }

  return { isThere, lose, close }
}
