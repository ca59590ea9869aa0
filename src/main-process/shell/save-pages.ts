import type { Page, Pages } from '../channels/index.ts'

const LONGEST_SILENCE = 6000
/** In milliseconds. A writer is waiting, and a page that is late merges the written text into its own. */
const LONGEST_NOTE_WAIT = 2000

interface Asked {
  answered(saved: boolean): void
  tellSlow?(changes: string[]): void
}

const waiting = new WeakMap<Page, Map<number, Asked>>()
let lastId = 0

/** Returns false if something could not be saved. */
function askPage(page: Page, tell: (id: number) => void, tellSlow?: Asked['tellSlow']): Promise<boolean> {
  return new Promise((resolve) => {
    const id = ++lastId
    const asked = waiting.get(page) ?? new Map<number, Asked>()
    const stop = page.onGone(() => resolve(true))
    function answered(saved: boolean) {
      stop()
      resolve(saved)
    }
    waiting.set(page, asked.set(id, { answered, tellSlow }))
    tell(id)
  })
}

/** Without a path, the page is about to close and saves everything. */
const savePage = (page: Page, path?: string, tellSlow?: Asked['tellSlow']): Promise<boolean> =>
  askPage(page, (id) => page.tellBridge('bridge:save', { id, path }), tellSlow)

/** What pages have said since `savePages` or `finishPage` was called last. */
const reasons = new Set<string>()

/**
 * Waits for what the page is saving right now, unless the page hangs. If this takes a second, `tellSlow` gets the names of
 * what is unsaved.
 */
export function finishPage(page: Page, tellSlow: (changes: string[]) => void): Promise<boolean> {
  reasons.clear()
  return new Promise((resolve) => {
    const silence = setTimeout(resolve, LONGEST_SILENCE, true)
    function tellAlive(changes: string[]) {
      clearTimeout(silence)
      tellSlow(changes)
    }
    void askPage(page, (id) => page.tellBridge('bridge:finish', { id }), tellAlive).then(resolve)
  })
}

/** Tells the user why not everything could be saved, as far as the pages know. */
export const whyNotSaved = (): string => [...reasons].join(' ')

export function pageSaved(page: Page, id: number, saved: boolean, reason?: string) {
  if (!saved) console.error('[Main] A page could not save everything')
  if (reason) reasons.add(reason)
  waiting.get(page)?.get(id)?.answered(saved)
  waiting.get(page)?.delete(id)
}

export const pageSaving = (page: Page, id: number, changes: string[]): void =>
  waiting.get(page)?.get(id)?.tellSlow?.(changes)

async function within<Answer>(longestWait: number, work: Promise<Answer>): Promise<Answer | undefined> {
  let timer: NodeJS.Timeout | undefined
  const tooLong = new Promise<undefined>((resolve) => (timer = setTimeout(resolve, longestWait, undefined)))
  try {
    return await Promise.race([work, tooLong])
  } finally {
    clearTimeout(timer)
  }
}

let writes = 0

/** Called for each note that changes and each piece of a file that is copied: a page that is still at work does not hang. */
export const countWrite = (): void => void writes++

interface SavingOptions {
  /** Called once no page has answered or written anything for a while. It decides whether they are still waited for. */
  isGivenUp?(): Promise<boolean>
  /** Called if a page takes seconds, with the names of what it still has to save. */
  tellSlow?(changes: string[]): void
  longestSilence?: number
}

/**
 * Called before the program ends: only the pages know what was typed last, and which of many notes are still to be
 * changed.
 */
export async function savePages(
  pages: Pick<Pages, 'all'>,
  options: SavingOptions = {},
): Promise<'saved' | 'not saved' | 'no answer'> {
  const { isGivenUp, longestSilence = LONGEST_SILENCE } = options
  let { tellSlow } = options
  /** The user needs to hear it only once, though several pages may be slow. */
  function tellOnce(changes: string[]) {
    tellSlow?.(changes)
    tellSlow = undefined
  }
  let isFailed = false
  reasons.clear()
  const save = async (page: Page) => void ((await savePage(page, undefined, tellOnce)) || (isFailed = true))
  const saving = Promise.all(pages.all().map(save))
  let isFirstWait = true
  for (;;) {
    const writesBefore = writes
    // On a busy machine, drawing many changes may take longer than changing a note.
    const saved = await within(isFirstWait ? longestSilence : 3 * longestSilence, saving)
    // After a long wait the user may have typed again.
    if (saved && !isFirstWait) return savePages(pages, { ...options, tellSlow: undefined })
    const isSilent = writes === writesBefore
    // One page may have failed while another one hangs.
    if (isFailed && (saved || isSilent)) return 'not saved'
    if (saved) return 'saved'
    if (isSilent && (await (isGivenUp?.() ?? true))) return 'no answer'
    isFirstWait = false
  }
}

/** Has what editors hold of a note saved. Throws if an editor can't save; one that hangs is not waited for. */
export async function saveNoteInPages(
  pages: Pick<Pages, 'all'>,
  path: string,
  longestWait = LONGEST_NOTE_WAIT,
): Promise<void> {
  // Small windows have no editor.
  const asked = pages.all().filter(({ mode }) => mode === 'main')
  const saved = await within(longestWait, Promise.all(asked.map((page) => savePage(page, path))))
  if (saved?.includes(false)) throw new Error('What was typed into this note could not be saved.')
}
