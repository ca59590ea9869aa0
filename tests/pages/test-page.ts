import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, inject } from 'vitest'

/**
 * Opens one of the pages for tests, for all tests of a file (or of a `describe`). A test fails with the errors that
 * nobody caught in the page. The browser is shared by all files, and so is its clipboard.
 */
export function testPage(name: string): { readonly page: Page } {
  let browser: Browser
  let page: Page
  const errors: Error[] = []

  beforeAll(async () => {
    browser = await chromium.connect(inject('browser'))
    page = await browser.newPage({ viewport: { width: 900, height: 700 } })
    page.on('pageerror', (error) => errors.push(error))
    await page.goto(`${inject('pages')}tests/${name}/index.html`)
    await page.waitForFunction(() => 'bench' in window)
  })
  afterEach(() => {
    const uncaught = errors.splice(0)
    if (uncaught.length) throw new AggregateError(uncaught, uncaught.map((error) => error.stack).join('\n'))
  })
  afterAll(() => browser?.close())

  return {
    get page() {
      return page
    },
  }
}
