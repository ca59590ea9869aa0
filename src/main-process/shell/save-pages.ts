import type { Page, Pages } from '../channels/index.ts'

const LONGEST_WAIT = 6000
/** In milliseconds. A writer is waiting, and a page that is late merges the written text into its own. */
const LONGEST_NOTE_WAIT = 2000

const waiting = new WeakMap<Page, Map<number, (saved: boolean) => void>>()
let lastId = 0

/** False when something could not be saved. Without a path the page is about to go, and saves everything. */
function savePage(page: Page, path?: string): Promise<boolean> {
  return new Promise((resolve) => {
    const id = ++lastId
    const answers = waiting.get(page) ?? new Map<number, (saved: boolean) => void>()
    const stop = page.onGone(() => resolve(true))
    waiting.set(
      page,
      answers.set(id, (saved) => {
        stop()
        resolve(saved)
      }),
    )
    page.tellBridge('bridge:save', { id, path })
  })
}

export function pageSaved(page: Page, id: number, saved: boolean) {
  if (!saved) console.error('[Main] A page could not save everything')
  waiting.get(page)?.get(id)?.(saved)
  waiting.get(page)?.delete(id)
}

async function within<Answer>(longestWait: number, work: Promise<Answer>): Promise<Answer | undefined> {
  let timer: NodeJS.Timeout | undefined
  const tooLong = new Promise<undefined>((resolve) => (timer = setTimeout(resolve, longestWait, undefined)))
  try {
    return await Promise.race([work, tooLong])
  } finally {
    clearTimeout(timer)
  }
}

/**
 * What was typed last is still in the pages only. A page that hangs must not keep the program from ending; the answer
 * is false then.
 */
export async function savePages(pages: Pick<Pages, 'all'>, longestWait = LONGEST_WAIT): Promise<boolean> {
  return Boolean(await within(longestWait, Promise.all(pages.all().map((page) => savePage(page)))))
}

/** Has what editors hold of a note put on the disk. Fails when one can't; one that hangs is not waited for. */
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
