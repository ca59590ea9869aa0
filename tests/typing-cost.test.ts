import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

test('a key that is typed makes the browser look at a few elements again, not at the whole window', async () => {
  const others = Array.from({ length: 60 }, (_, index) => [`Note ${index}.md`, 'text'])
  yorv = await Driver.start({ notes: { 'Alpha.md': 'first **bold** line\n', ...Object.fromEntries(others) } })
  const { page } = yorv
  await yorv.openNote('Alpha', 'first')
  await yorv.press('End')
  const keys = 'and then we went on'
  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['devtools.timeline'] })
  await page.keyboard.type(keys, { delay: 50 })
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as {
    traceEvents: { name: string; ph: string; args: { elementCount?: number; data?: { displayName?: string } } }[]
  }
  const restyled = traceEvents.filter(({ name }) => name === 'UpdateLayoutTree')
  expect(restyled.length).toBeGreaterThan(keys.length)
  const count = restyled.reduce((sum, { args }) => sum + (args.elementCount ?? 0), 0)
  expect(count / keys.length).toBeLessThan(150)

  // The cursor blinks when nobody types.
  const blinks = traceEvents.filter(({ ph, args }) => ph === 'b' && args.data?.displayName?.startsWith('cm-blink'))
  expect(blinks.length).toBeLessThan(keys.length / 2)
  await page.waitForFunction(() => getComputedStyle(document.querySelector('.cm-cursorLayer')!).opacity === '0')
})
