import type { Page, Pages } from '../channels/index.ts'

const LONGEST_WAIT = 6000

const waiting = new WeakMap<Page, Map<number, () => void>>()
let lastId = 0

function savePage(page: Page): Promise<void> {
  return new Promise((resolve) => {
    const id = ++lastId
    const answers = waiting.get(page) ?? new Map<number, () => void>()
    waiting.set(page, answers.set(id, resolve))
    page.onGone(resolve)
    page.tellBridge('bridge:save', id)
  })
}

export function pageSaved(page: Page, id: number, saved: boolean) {
  if (!saved) console.error('[Main] A page could not save everything')
  waiting.get(page)?.get(id)?.()
  waiting.get(page)?.delete(id)
}

/** What was typed last is still in the pages only. A page that hangs must not keep the program from ending. */
export async function savePages(pages: Pick<Pages, 'all'>, longestWait = LONGEST_WAIT): Promise<void> {
  let timer: NodeJS.Timeout | undefined
  const tooLong = new Promise<void>((resolve) => (timer = setTimeout(resolve, longestWait)))
  await Promise.race([Promise.all(pages.all().map(savePage)), tooLong])
  clearTimeout(timer)
}
