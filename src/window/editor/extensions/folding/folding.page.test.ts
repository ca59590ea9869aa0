import { expect, test } from 'vitest'
import { editorBench, type Part } from '#tests/editor-bench/index.ts'

const bench = editorBench()
const whole: Part[] = [['/tests/editor-bench/setups.ts', 'wholeEditor']]

test.each([
  ['words behind it', ['End', '!'], '# One!|\nhidden\n# Two'],
  ['another title', ['Home', 'Shift+End', 'N'], '# N|\nhidden\n# Two'],
  ['a new line', ['End', 'Enter', 'a'], '# One\na|\nhidden\n# Two'],
  ['a way down', ['ArrowDown', '!'], '# One\nhidden\n# Two!|'],
  [
    'a way back from below',
    ['ArrowDown', 'Home', 'ArrowLeft', 'ArrowLeft', 'ArrowLeft', 'End', '!'],
    '# One!|\nhidden\n# Two',
  ],
  ['cut as a whole', ['Home', 'Shift+ArrowDown', 'Control+x'], '# |Two'],
  ['everything', ['Control+a', 'x'], 'x|'],
])('a folded heading gets %s, and its hidden text stays as it was', async (_, keys, text) => {
  await bench.open('# One|\nhidden\n# Two', whole)
  await bench.page.locator('.cm-heading-fold-open').first().click()
  await bench.page.locator('.cm-foldPlaceholder').waitFor()
  expect(await bench.run((view) => view.hasFocus)).toBe(true)
  // Clicks to the right of the dots.
  await bench.page
    .locator('.cm-line')
    .first()
    .click({ position: { x: 300, y: 10 } })
  for (const key of keys) await bench.page.keyboard.press(key)
  expect(await bench.text()).toBe(text)
})

test('a folded section that is selected in the whole is cut with its hidden text, and goes with it elsewhere', async () => {
  await bench.open('# One|\nhidden\n# Two', whole)
  await bench.page.keyboard.press('Control+Shift+BracketLeft')
  await bench.page.locator('.cm-foldPlaceholder').waitFor()
  await bench.page.locator('.cm-line').first().click({ clickCount: 3 })
  await bench.page.keyboard.press('Control+x')
  expect(await bench.text()).toBe('|\n# Two')
  await bench.page.keyboard.press('Control+End')
  await bench.page.keyboard.press('Enter')
  await bench.page.keyboard.press('Control+v')
  expect(await bench.text()).toBe('\n# Two\n# One\nhidden|')
})

test.each([
  ['Alt+ArrowUp', '- a\n- b|\n  - c\n- d', ['b'], '- b|\n  - c\n- a\n- d'],
  ['Alt+ArrowDown', '- a\n- b|\n  - c\n- d', ['b'], '- a\n- d\n- b|\n  - c'],
  ['Alt+ArrowUp', '- b\n  - c\n- d|', ['b'], '- d|\n- b\n  - c'],
  ['Alt+ArrowDown', '- d|\n- b\n  - c', ['b'], '- b\n  - c\n- d|'],
  ['Alt+ArrowUp', '# A\na\n# B|\nb', ['A', 'B'], '# B|\nb\n# A\na'],
  ['Tab', '- a\n- b|\n  - c\n- d', ['b'], '- a\n\t- b|\n\t  - c\n- d'],
  ['Shift+Tab', '- a\n\t- b|\n\t\t- c\n- d', ['b'], '- a\n- b|\n\t- c\n- d'],
  ['Enter', '- a\n- b|\n  - c\n- d', ['b'], '- a\n- b\n  - c\n- |\n- d'],
  ['Control+x', '# A\na\n# B|\nb\n# C', ['B'], '# A\na\n# |C'],
])('%s takes along what is folded away: %j', async (key, text, folded, left) => {
  await bench.open(text, whole)
  const place = text.indexOf('|')
  const goTo = (anchor: number) => bench.run((view, anchor) => view.dispatch({ selection: { anchor } }), anchor)
  for (const line of folded) {
    await goTo(text.replace('|', '').indexOf(line))
    await bench.page.keyboard.press('Control+Shift+BracketLeft')
  }
  await goTo(place)
  expect(await bench.page.locator('.cm-foldPlaceholder').count()).toBe(folded.length)
  await bench.page.keyboard.press(key)
  expect(await bench.text()).toBe(left)
  expect(await bench.page.locator('.cm-foldPlaceholder').count()).toBe(key === 'Control+x' ? 0 : folded.length)
})

test('"dd" takes along what is folded away, and "p" brings it back', async () => {
  await bench.open('|- a\n  - b\n- c', [['/tests/editor-bench/setups.ts', 'wholeEditor', { 'editor.vimMode': true }]])
  await bench.page.keyboard.press('Control+Shift+BracketLeft')
  await bench.page.locator('.cm-foldPlaceholder').waitFor()
  await bench.page.keyboard.type('dd')
  expect(await bench.text()).toBe('|- c')
  await bench.page.keyboard.type('p')
  expect(await bench.text()).toBe('- c\n|- a\n  - b')
})
