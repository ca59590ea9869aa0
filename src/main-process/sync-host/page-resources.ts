import type { Page } from '../channels/index.ts'

/** Tracks the page that uses the host, and releases its resources when it closes. A reload creates a new page. */
export function createPageAccess(getMainPage: () => Page | null, release: (page: Page) => Promise<void>) {
  const known = new WeakSet<Page>()
  let releasing: Promise<unknown> = Promise.resolve()

  function requireMainPage(page: Page): void {
    if (!page.alive || page !== getMainPage()) throw new Error('journal_access_denied')
  }

  return {
    /** Resolves once everything of an earlier page is released: this one may ask for the same. */
    async enter(page: Page): Promise<void> {
      requireMainPage(page)
      if (!known.has(page)) {
        known.add(page)
        page.onGone(() => {
          releasing = Promise.all([releasing, release(page)])
        })
      }
      await releasing
      requireMainPage(page)
    },

    /** Resolves when what pages that left have used is released. */
    settled: () => releasing,

    /** Keeps what was opened for the page, unless it left meanwhile. */
    async keep(page: Page, lease: string, close: (lease: string) => Promise<unknown>): Promise<string> {
      if (page.alive) return lease
      await close(lease)
      throw new Error('journal_access_denied')
    },
  }
}
