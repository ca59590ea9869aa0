import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test('each text undoes its own words, and nothing is undone while no text has the focus', async () => {
  await bench.show('shell/boot/services/undo-in-texts.fixture.tsx')
  const { page } = bench
  const { keyboard } = page
  const note = page.getByLabel('Note')
  const name = page.getByLabel('Name')
  const texts = async () => [await note.inputValue(), await name.inputValue()]
  await note.click()
  await keyboard.type('Oak and ash')
  await name.click()
  await keyboard.type('Trees')
  for (const other of [page.getByLabel('Task'), page.getByRole('button', { name: 'Card' })]) {
    await other.click()
    for (const keys of ['Control+z', 'Control+Shift+z']) await keyboard.press(keys)
    expect(await texts()).toEqual(['Oak and ash', 'Trees'])
  }
  await note.focus()
  const steps: [keys: string, text: string][] = [
    ['Control+z', 'Oak and '],
    ['Control+z', 'Oak '],
    ['Control+Shift+z', 'Oak and '],
    ['Control+y', 'Oak and ash'],
    ['Control+y', 'Oak and ash'],
    ['Control+Backspace', 'Oak and '],
    ['Control+a', 'Oak and '],
    ['x', 'x'],
    ['Control+z', 'Oak and '],
    ['Control+z', 'Oak and ash'],
    ['Control+z', 'Oak and '],
    ['Control+z', 'Oak '],
    ['Control+z', ''],
    ['Control+z', ''],
  ]
  for (const [keys, text] of steps) {
    await keyboard.press(keys)
    expect([keys, ...(await texts())]).toEqual([keys, text, 'Trees'])
  }
  // A composed word that was given up is nothing to take back.
  const input = await page.context().newCDPSession(page)
  await keyboard.type('Elm')
  for (const text of ['x', ''])
    await input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await keyboard.press('Control+z')
  expect(await texts()).toEqual(['', 'Trees'])
  // What the program itself has written stays, and the key is for what has the field.
  await name.evaluate((field: HTMLInputElement) => (field.value = 'Woods'))
  await page.evaluate(() => addEventListener('keydown', (event) => (document.title = `${event.defaultPrevented}`)))
  await keyboard.press('Control+z')
  expect(await page.title()).toBe('true')
  await name.focus()
  await keyboard.press('Control+z')
  expect([await page.title(), ...(await texts())]).toEqual(['false', '', 'Woods'])
  // Whoever writes a password means no act from before.
  await page.getByLabel('Password').focus()
  await keyboard.type('oak')
  await keyboard.press('Control+z')
  expect(await page.title()).toBe('true')
})
