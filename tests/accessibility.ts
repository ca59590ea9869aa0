import axe from 'axe-core'
import type { Page } from 'playwright-core'

/**
 * What axe finds serious or critical in the page, one line each: the rule, the element, and what is wrong. Waits for
 * running transitions: a text that is still fading in has too little contrast.
 * `expect(await accessibilityFaults(page)).toEqual([])` works in page tests and in program tests.
 */
export async function accessibilityFaults(page: Page, within = 'body'): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source)
  await page.waitForFunction(() =>
    document
      .getAnimations()
      // Animations that follow the scroll position never end. Those that repeat, such as the cursor's, don't matter
      // either.
      .filter(({ timeline }) => timeline === document.timeline)
      .every(({ playState, effect }) => playState !== 'running' || effect?.getTiming().iterations !== 1),
  )
  const { violations } = await page.evaluate(
    (selector) =>
      (window as unknown as { axe: typeof axe }).axe.run(selector, { resultTypes: ['violations'], preload: false }),
    within,
  )
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map(({ target, failureSummary = '' }) => `${id}: ${target.join(' ')}: ${failureSummary.split('\n  ')[1]}`),
    )
}
