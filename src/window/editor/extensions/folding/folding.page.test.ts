import { expect, test } from 'vitest'
import { editorBench } from '#tests/editor-bench/index.ts'

const bench = editorBench()

test.each([
  ['words behind it', ['End', '!'], '# One!|\nhidden\n# Two'],
  ['another title', ['Home', 'Shift+End', 'N'], '# N|\nhidden\n# Two'],
  ['a new line', ['End', 'Enter', 'a'], '# One\na|\nhidden\n# Two'],
  ['a way down', ['ArrowDown', '!'], '# One\nhidden\n# Two!|'],
  ['a way back from below', ['ArrowDown', 'Home', 'Home', 'ArrowLeft', '!'], '# One!|\nhidden\n# Two'],
  ['everything', ['Control+a', 'x'], 'x|'],
])('a folded heading gets %s, and its hidden text stays as it was', async (_, keys, text) => {
  await bench.open('# One|\nhidden\n# Two', [['/tests/editor-bench/setups.ts', 'wholeEditor']])
  await bench.page.locator('.cm-heading-fold-open').first().click()
  await bench.page.locator('.cm-foldPlaceholder').waitFor()
  // Clicks to the right of the dots.
  await bench.page
    .locator('.cm-line')
    .first()
    .click({ position: { x: 300, y: 10 } })
  for (const key of keys) await bench.page.keyboard.press(key)
  expect(await bench.text()).toBe(text)
})
