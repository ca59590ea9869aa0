import type { Page } from 'playwright-core'

/**
 * With YORV_TEST_SLOWDOWN=4, a page gets a fourth of the processor, which shows faults that otherwise occur only on busy
 * machines.
 */
export async function slowDown(page: Page): Promise<void> {
  const rate = Number(process.env.YORV_TEST_SLOWDOWN)
  if (!(rate > 1)) return
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setCPUThrottlingRate', { rate })
}
