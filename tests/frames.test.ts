import type { Frame } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { Driver } from './driver.ts'

let yorv: Driver
afterEach(() => yorv?.close())

const greedyPage = `<!doctype html><input autofocus><script>
let tries = 0
setInterval(() => { tries++; focus(); document.querySelector('input').focus() }, 20)
</script>`

/** Says what it gets in its title. */
const listeningPage = `<!doctype html><script>
addEventListener('keydown', ({ key }) => (document.title += key))
</script>`
/** Loaded, but not drawn yet. */
const slowPage = `${listeningPage}<script>
for (const start = performance.now(); performance.now() - start < 1500; );
</script>`

const noKey = '00'.repeat(32)
const lockedPdf = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[]/Count 0>>endobj
3 0 obj<</Filter/Standard/V 1/R 2/P -4/O<${noKey}>/U<${noKey}>>>endobj
trailer<</Root 1 0 R/Encrypt 3 0 R/ID[<00><00>]>>`

const triesOften = 'tries > 5'
const asks = `!!document.querySelector('pdf-viewer')?.shadowRoot.querySelector('viewer-password-dialog, viewer-error-dialog')`

/** Waits until something is true in a frame. The driver's own way would count as a click there. */
const untilTrueIn = (address: string, condition: string) =>
  yorv.until(`${condition} in ${address}`, async () => {
    const isShown = (frame: Frame) => frame.url().startsWith(address)
    const session = await yorv.page.context().newCDPSession(yorv.page.frames().find(isShown)!)
    const { result } = await session.send('Runtime.evaluate', { expression: condition })
    await session.detach()
    return result.value === true
  })

/** Clicks so far below the frame's top, as the user does: the driver's own way would let the page take the focus before. */
async function clickFrame(down = 50) {
  const { x, y } = (await yorv.page.locator('.cm-content iframe').boundingBox())!
  await yorv.page.mouse.click(x + 50, y + down)
}

test('pages and documents in a note or on a board leave the keyboard to the user', async () => {
  const card = {
    id: 'pen',
    type: 'link',
    x: 400,
    y: 100,
    width: 240,
    height: 160,
    ref: { url: 'https://codepen.io/b' },
  }
  const board = { type: 'yorv-brainstorm', version: 1, nodes: [card], edges: [], viewport: { x: 0, y: 0, zoom: 1 } }
  const frames = {
    Pen: ['<iframe src="https://codepen.io/a"></iframe>', 'https://codepen.io/a', triesOften],
    Locked: ['![[locked.pdf]]', 'chrome-extension:', asks],
    Damaged: ['![[damaged.pdf]]', 'chrome-extension:', asks],
  } as const
  yorv = await Driver.start({
    notes: {
      ...Object.fromEntries(Object.entries(frames).map(([name, [embed]]) => [`${name}.md`, `${name}\n\n${embed}\n`])),
      'locked.pdf': lockedPdf,
      'damaged.pdf': '%PDF-1.4',
      'Harbour.brain': JSON.stringify(board),
    },
  })
  const { page } = yorv
  await page
    .context()
    .route('https://codepen.io/**', (route) => route.fulfill({ contentType: 'text/html', body: greedyPage }))

  for (const [name, [embed, address, condition]] of Object.entries(frames)) {
    await yorv.openNote(name, name)
    await yorv.press('Control+Home', 'End')
    await untilTrueIn(address, condition)
    await yorv.type(' and a heron')
    await yorv.untilSaved(`${name}.md`, `${name} and a heron\n\n${embed}\n`)
  }

  await yorv.row('Harbour.brain').click()
  await page.getByRole('button', { name: 'Text card', exact: true }).click()
  const text = page.getByRole('textbox', { name: 'Text card' })
  await text.click()
  await untilTrueIn('https://codepen.io/b', triesOften)
  await yorv.type('A heron')
  expect(await text.textContent()).toBe('A heron')

  await yorv.openNote('Pen', 'Pen')
  await untilTrueIn('https://codepen.io/a', triesOften)
  await clickFrame(20)
  await untilTrueIn('https://codepen.io/a', `document.hasFocus() && document.activeElement.matches('input')`)
  await yorv.type('For the page')
  await untilTrueIn('https://codepen.io/a', `document.querySelector('input').value === 'For the page'`)
})

test('Ctrl and the wheel zoom the board under the page of a card, also while the user is in the page', async () => {
  const card = {
    id: 'pen',
    type: 'link',
    x: 400,
    y: 100,
    width: 340,
    height: 260,
    ref: { url: 'https://codepen.io/b' },
  }
  const board = { type: 'yorv-brainstorm', version: 1, nodes: [card], edges: [], viewport: { x: 0, y: 0, zoom: 1 } }
  yorv = await Driver.start({ notes: { 'Harbour.brain': JSON.stringify(board) } })
  const { page } = yorv
  await page
    .context()
    .route('https://codepen.io/**', (route) => route.fulfill({ contentType: 'text/html', body: listeningPage }))
  await yorv.row('Harbour.brain').click()
  const frame = page.locator('[data-brainstorm-node-id] iframe')
  const widthOf = async () => (await frame.boundingBox())!.width
  // The first click selects the card, the second one is for the page.
  for (const place of ['DIV', 'IFRAME']) {
    await frame.click({ force: true })
    await expect.poll(() => page.evaluate(() => document.activeElement!.tagName)).toBe(place)
    const width = await widthOf()
    await page.keyboard.down('Control')
    await page.locator('[data-zooms]').waitFor()
    await page.mouse.wheel(0, 100)
    await expect.poll(widthOf).toBeLessThan(width)
    await page.keyboard.up('Control')
    await page.locator('[data-zooms]').waitFor({ state: 'detached' })
  }
})

test('what is typed after a click on a page is for the page, whatever loads or is drawn later', async () => {
  const note = (name: string) => `${name}\n\n<iframe src="https://codepen.io/${name}"></iframe>\n`
  yorv = await Driver.start({ notes: { 'Drawn.md': note('Drawn'), 'Loaded.md': note('Loaded'), 'Tide.md': 'High' } })
  const { page } = yorv
  let answer = () => {}
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  await page.context().route('https://codepen.io/**', async (route) => {
    const isSlow = route.request().url().endsWith('Drawn')
    if (!isSlow) await isAnswered
    await route.fulfill({ contentType: 'text/html', body: isSlow ? slowPage : listeningPage })
  })
  const typeInPage = async (name: string, word: string) => {
    await untilTrueIn(`https://codepen.io/${name}`, 'document.hasFocus()')
    await yorv.type(word)
    await untilTrueIn(`https://codepen.io/${name}`, `document.title.endsWith('${word}')`)
  }

  await yorv.openNote('Drawn', 'Drawn')
  await yorv.until('the page', async () => page.frames().some((one) => one.url().endsWith('Drawn')))
  await clickFrame()
  await yorv.type('At once')
  await typeInPage('Drawn', 'heron')
  // The page may have a use for this key.
  await yorv.press('Control+o')
  await typeInPage('Drawn', 'egret')

  await yorv.openNote('Loaded', 'Loaded')
  await clickFrame()
  await yorv.type('At once')
  answer()
  await typeInPage('Loaded', 'heron')

  // The page's pane is the one in which the user is, so no other note that opens takes the focus.
  await yorv.chooseFor('Tide', 'Split Right')
  await yorv.untilWritingIn('High', 'secondary')
  await yorv.whileStalled(async () => {
    await yorv.row('Drawn').click()
    await page.locator('[data-pane="secondary"]', { hasText: 'Drawn' }).waitFor()
    await clickFrame()
    await page.locator('[data-pane="primary"].focused').waitFor()
  })
  await page.locator('[data-pane="secondary"] .cm-line', { hasText: 'Drawn' }).waitFor()
  await typeInPage('Loaded', 'egret')
  for (const name of ['Drawn', 'Loaded']) expect(await yorv.read(`${name}.md`)).toBe(note(name))
  expect(await page.locator('.cm-content').allInnerTexts()).toEqual(['Loaded\n\n\n\n', 'Drawn\n\n\n\n'])
})

test('a page that was used gives back the focus when it takes it from the text to which the user has gone', async () => {
  const takingPage = `<!doctype html><input><script>
    addEventListener('keydown', () => setTimeout(() => {
      document.querySelector('input').focus()
      document.title = 'taken'
    }, 500), { once: true })
  </script>`
  const embed = '<iframe src="https://codepen.io/c"></iframe>'
  yorv = await Driver.start({ notes: { 'Pen.md': `Pen\n\n${embed}\n` } })
  const { page } = yorv
  await page
    .context()
    .route('https://codepen.io/**', (route) => route.fulfill({ contentType: 'text/html', body: takingPage }))
  await yorv.openNote('Pen', 'Pen')
  await clickFrame()
  await untilTrueIn('https://codepen.io/c', 'document.hasFocus()')
  await yorv.type('x')
  await page.locator('.cm-line', { hasText: 'Pen' }).click()
  await untilTrueIn('https://codepen.io/c', `document.title === 'taken'`)
  await yorv.untilWritingIn('Pen')
  await yorv.press('End')
  await yorv.type(' and ink')
  await yorv.untilSaved('Pen.md', `Pen and ink\n\n${embed}\n`)
})
