import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { Driver } from './driver.ts'

/** Answers every save dialog with the place that it proposes. */
async function acceptDialogs() {
  const folder = tempFolder()
  const script = '#!/bin/sh\nfor option; do case "$option" in --filename=*) echo "${option#*=}";; esac; done\n'
  await writeFile(join(folder, 'zenity'), script, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true })
  })
}

test('a note becomes a PDF with its pictures, and what it holds does not run', async () => {
  await acceptDialogs()
  const yorv = await Driver.start({
    notes: {
      'Trips & 50%/Plan.md':
        '# Plan\n\n![](<far away.png>)\n\n<script>document.body.remove()</script>\n\n![](phone.png)\n',
      'Trips & 50%/phone.png': PNG.sync.write(new PNG({ width: 900, height: 1950 })),
    },
  })
  onTestFinished(() => yorv.close())
  const { page, vault, folder } = yorv
  await writeFile(join(vault, 'Trips & 50%/far away.png'), PNG.sync.write(new PNG({ width: 41, height: 41 })))

  await page.getByRole('button', { name: /^Expand all/ }).click()
  await page.getByRole('treeitem', { name: 'Plan' }).waitFor()
  // A quick hand is at the menu before the note is read.
  await yorv.whileStalled(async () => {
    await page.getByRole('treeitem', { name: 'Plan' }).click()
    await page.getByRole('button', { name: 'View options' }).click()
  })
  await page.locator('.cm-content', { hasText: 'Plan' }).waitFor()
  await page.getByRole('menuitem', { name: 'PDF' }).click()
  await page.getByText('PDF exported successfully').waitFor()
  const pdf = await readFile(join(folder, 'Plan.pdf'), 'latin1')
  // A missing picture would be drawn, too, as a broken one of another size.
  expect(pdf).toContain('/Width 41')
  // A tall picture is on a page of its own, not cut in two.
  expect(pdf.match(/\/Type \/Page\b/g)).toHaveLength(2)
}, 120_000)

test('a drawing becomes a picture with its name', async () => {
  await acceptDialogs()
  const hull = { id: 'hull', type: 'rectangle', x: 0, y: 0, width: 200, height: 90, version: 3 }
  const drawing = JSON.stringify({ type: 'excalidraw', version: 2, elements: [hull], appState: {}, files: {} })
  const yorv = await Driver.start({ notes: { 'Boat.excalidraw': drawing } })
  onTestFinished(() => yorv.close())
  await yorv.page.getByRole('treeitem', { name: 'Boat' }).click()
  await yorv.page.locator('.excalidraw-container').focus()
  await yorv.press('Control+Shift+E')
  await yorv.page.getByRole('button', { name: 'PNG' }).first().click()
  await yorv.page.getByText('"Boat.png" exported successfully').waitFor()
  const { width, height } = PNG.sync.read(await readFile(join(yorv.folder, 'Boat.png')))
  expect(width / height).toBeGreaterThan(1.5)
})

test('an export that is chosen while the note is read holds that note, not the one before', async () => {
  await acceptDialogs()
  const yorv = await Driver.start({ notes: { 'Diary.md': 'private\n', 'Letter.md': 'for everybody\n' } })
  onTestFinished(() => yorv.close())
  const { page, folder } = yorv
  await yorv.openNote('Diary', 'private')
  await yorv.whileStalled(async () => {
    await page.getByRole('treeitem', { name: 'Letter' }).click()
    await page.getByRole('button', { name: 'View options' }).click()
    await page.getByRole('menuitem', { name: 'Markdown' }).click()
  })
  await page.getByText('Markdown exported successfully').waitFor()
  expect(await readFile(join(folder, 'Letter.md'), 'utf8')).toBe('for everybody\n')

  // Of two panes, the one in which the user writes counts.
  await yorv.chooseFor('Diary', 'Split Right')
  await yorv.untilWritingIn('private', 'secondary')
  await yorv.runCommand('Export as Markdown')
  await yorv.until('the other note', async () => (await readFile(join(folder, 'Diary.md'), 'utf8')) === 'private\n')
  await yorv.press('Control+Shift+P')
  await page.locator('.slide-show').getByText('private').waitFor()
})

test('a slide shows all of a long list, a tall photo and wide lines, and one that holds its text stays as it is', async () => {
  await acceptDialogs()
  const list = Array.from({ length: 20 }, (_, index) => `- Passenger ${index + 1}`).join('\n')
  const cells = '| Monday '.repeat(20)
  const wide = `${cells}|\n${'|---'.repeat(20)}|\n${cells}|\n\n    ${'code '.repeat(30)}\n\n- Log\n\n      ${'code '.repeat(80)}`
  const hebrew = '# שלום\n\n- [ ] אחת\n\n| שם |\n| --- |\n| נמל |'
  const slides = ['# Boats', `## Crew\n\n${list}`, '# Harbour\n\n![](tall.png)', wide, hebrew]
  const tall = PNG.sync.write(new PNG({ width: 900, height: 1400 }))
  const yorv = await Driver.start({ notes: { 'Talk.md': slides.join('\n\n---\n\n'), 'tall.png': tall } })
  onTestFinished(() => yorv.close())
  const { page } = yorv
  await yorv.openNote('Talk', 'Boats')
  await yorv.runCommand('Present Note')
  await page.getByText('1 / 5').waitFor()
  const heading = page.locator('.slide-show h1:visible')
  expect(await heading.getAttribute('style')).toBeNull()
  /** Where the last of these elements ends on the slide, as a part of its height. */
  const endOf = async (selector: string) => {
    const slide = page.locator('.slide-show section:visible')
    const [whole, last] = await Promise.all([slide.boundingBox(), slide.locator(selector).last().boundingBox()])
    return (last!.y + last!.height - whole!.y) / whole!.height
  }
  for (const selector of ['li', 'img']) {
    await page.keyboard.press('ArrowRight')
    expect(await endOf(selector)).toBeLessThan(0.95)
  }
  await page.keyboard.press('ArrowRight')
  const isCut = (blocks: Element[]) => blocks.map((block) => block.scrollWidth > block.clientWidth)
  const blocks = page.locator('.slide-show section:visible').locator('pre, table')
  expect(await blocks.evaluateAll(isCut)).toEqual([false, false, false])
  await page.keyboard.press('ArrowRight')
  const sides = page.locator('.slide-show section:visible').locator('h1, ul, input, table')
  const right = (parts: Element[]) => parts.map((part) => Math.round(part.getBoundingClientRect().right))
  expect(new Set(await sides.evaluateAll(right)).size).toBe(1)

  // What no size makes fit can be scrolled, and is named.
  await page.keyboard.press('Escape')
  await yorv.write('Talk.md', ['# Boats', 'All of it\n\n'.repeat(80), '# End'].join('\n\n---\n\n'))
  await page.locator('.cm-content', { hasText: 'All of it' }).waitFor()
  await yorv.runCommand('Present Note')
  await page.getByText('1 / 3').waitFor()
  await page.keyboard.press('ArrowRight')
  await page.getByText('2 / 3').waitFor()
  await page.locator('.slide-show section:visible').hover()
  await page.mouse.wheel(0, 10_000)
  await expect.poll(() => endOf('p')).toBeLessThan(1)
  await page.keyboard.press('Escape')
  await yorv.runCommand('Export Presentation as PDF')
  await page.getByText('Exported, but not everything fits on slide 2').waitFor()
})

test('a note is presented and exported as slides, with its pictures and without its scripts', async () => {
  await acceptDialogs()
  const slides = [
    '# Harbour <img src="none" onerror="window.didRun = true">',
    '![bg](<Images/far away.png>)',
    '![A ship](<far ship.png>)\n\n![[far away.png]]',
  ]
  const picture = PNG.sync.write(new PNG({ width: 41, height: 41 }))
  const yorv = await Driver.start({
    notes: {
      'Talks/Talk.md': slides.join('\n\n---\n\n'),
      'Talks/far ship.png': picture,
      'Images/far away.png': picture,
      'Plan.brain': '{}',
    },
  })
  onTestFinished(() => yorv.close())
  const { page, folder } = yorv
  await yorv.row('Plan.brain').click()
  await page.getByRole('toolbar', { name: 'Board' }).waitFor()
  await yorv.runCommand('Present Note')
  await page.getByText('Open a note with some text first').waitFor()
  await yorv.runCommand('Export as HTML')
  await page.getByText('Only notes can be exported').waitFor()
  await yorv.openNote('Talk', 'Harbour')
  await yorv.runCommand('Present Note')
  await page.getByText('1 / 3').waitFor()
  await yorv.press('End')
  const pictures = page.locator('.slide-show img[src*="far"]')
  await expect
    .poll(() => pictures.evaluateAll((images: HTMLImageElement[]) => images.map(({ naturalWidth }) => naturalWidth)))
    .toEqual([41, 41])
  await page.keyboard.press('Escape')
  await yorv.runCommand('Export Presentation as PDF')
  await page.getByText('Presentation exported successfully').waitFor()
  const pdf = await readFile(join(folder, 'Talk.pdf'), 'latin1')
  expect(pdf).toContain('/Width 41')
  expect(pdf.match(/\/Type \/Page\b/g)).toHaveLength(3)
  expect(await page.evaluate(() => 'didRun' in window)).toBe(false)
})

test('while others look at the screen, it stays on, shows no notices, and nothing lies over the slide', async () => {
  const yorv = await Driver.start({ notes: { 'Talk.md': '# Boats\n\n---\n\n# Harbour' } })
  onTestFinished(() => yorv.close())
  const { page, folder } = yorv
  await yorv.openNote('Talk', 'Boats')
  // A message that comes during the show: the dialog for this file is open until then.
  await mkdir(join(folder, 'bin'))
  const dialog = `#!/bin/sh\ntouch ${folder}/asked\nuntil [ -e ${folder}/go ]; do sleep 0.1; done\necho ${folder}/Talk.html\n`
  await writeFile(join(folder, 'bin/zenity'), dialog, { mode: 0o755 })
  await yorv.runCommand('Export as HTML')
  await yorv.until('the dialog', () => readFile(join(folder, 'asked')))
  await page.evaluate(() => {
    const locks: WakeLockSentinel[] = []
    const request = navigator.wakeLock.request.bind(navigator.wakeLock)
    navigator.wakeLock.request = async (type) => {
      const lock = await request(type)
      locks.push(lock)
      return lock
    }
    Object.assign(window, { isKeptOn: () => locks.some(({ released }) => !released) })
  })
  const isKeptOn = () => page.evaluate(() => (window as unknown as { isKeptOn(): boolean }).isKeptOn())
  await yorv.runCommand('Present Note')
  await page.getByText('1 / 2').waitFor()
  await expect.poll(isKeptOn).toBe(true)
  await writeFile(join(folder, 'go'), '')
  await yorv.until('the exported file', () => readFile(join(folder, 'Talk.html'), 'utf8'))
  let isNoticeShown = false
  const notice = page.evaluate(() => window.appBridge!.voiceAnnouncePause()).then(() => (isNoticeShown = true))

  const next = page.getByRole('button', { name: 'Next slide' })
  const opacity = () => next.evaluate((button) => getComputedStyle(button.parentElement!).opacity)
  await next.click()
  await page.keyboard.press('ArrowLeft')
  await expect.poll(opacity, { timeout: 10_000 }).toBe('0')
  await page.mouse.move(300, 300)
  await expect.poll(opacity).toBe('1')

  const message = page.getByText('HTML exported successfully')
  expect([isNoticeShown, await message.count()]).toEqual([false, 0])
  await page.keyboard.press('Escape')
  await Promise.all([notice, message.waitFor()])
  await expect.poll(isKeptOn).toBe(false)
})
