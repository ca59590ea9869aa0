import type { Desktop } from '#desktop'
import type { ChannelRegistry, Page } from '../channels/index.ts'

/** Returns a desktop whose notices wait while a page shows slides: others then look at the screen, too. */
export function withQuietShows(desktop: Desktop, channels: Pick<ChannelRegistry, 'handle'>): Desktop {
  /** Each page that shows slides, with the function that stops listening for its end. */
  const shows = new Map<Page, () => void>()
  let waiting: (() => void)[] = []

  function endShow(page: Page): void {
    shows.get(page)?.()
    shows.delete(page)
    if (shows.size > 0) return
    for (const notify of waiting) notify()
    waiting = []
  }

  channels.handle('set-presenting', (page, isPresenting) => {
    if (isPresenting !== true) endShow(page)
    else if (page.alive && !shows.has(page))
      shows.set(
        page,
        page.onGone(() => endShow(page)),
      )
  })
  return {
    ...desktop,
    async notify(notice) {
      if (shows.size > 0) await new Promise<void>((resolve) => waiting.push(resolve))
      return desktop.notify(notice)
    },
  }
}
