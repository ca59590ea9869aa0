import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, inject } from 'vitest'
import { slowDown } from '../slow-down.ts'

export interface TestPage {
  readonly page: Page
  /** Loads a page of `tests/NAME/index.html`, which can call the given functions of the test's process. */
  open(name: string, functions?: Record<string, (...args: never[]) => unknown>): Promise<void>
}

/**
 * A page for all tests of a file, or of a `describe`. A test fails with the errors that nobody caught in the page.
 */
export function testPage(): TestPage {
  let browser: Browser
  let page: Page
  const exposed = new Set<string>()
  const errors: Error[] = []

  beforeAll(async () => {
    browser = await chromium.connect(inject('browsers')[Number(process.env.VITEST_POOL_ID) - 1]!)
    page = await browser.newPage({ viewport: { width: 900, height: 700 } })
    await slowDown(page)
    page.on('pageerror', (error) => errors.push(error))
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
    async open(name, functions = {}) {
      for (const [member, run] of Object.entries(functions)) {
        if (!exposed.has(member)) await page.exposeFunction(member, run)
        exposed.add(member)
      }
      await page.goto(`${inject('pages')}tests/${name}/index.html`)
    },
  }
}
