import { expect, test } from 'vitest'
import { writeFileSync } from 'node:fs'
import { Driver } from './driver.ts'

test('all', async () => {
  const driver = await Driver.start({
    notes: { 'Ideas.md': 'first line\n', 'Other.md': '- [ ] a task in another note\n' },
  })
  const out: string[] = []
  const say = (s: string) => {
    out.push(s)
    writeFileSync('/tmp/slashshots/log.txt', out.join('\n'))
  }
  try {
    const { page } = driver
    page.on(
      'console',
      (m) => ['error', 'warning'].includes(m.type()) && say(`CONSOLE ${m.type()}: ${m.text().slice(0, 300)}`),
    )
    await driver.openNote('Ideas.md', 'first line').catch(async () => driver.openNote('Ideas', 'first line'))
    const text = () =>
      page.evaluate(() => {
        const el = document.querySelector('[data-pane="primary"] .cm-content') as any
        const view = el.cmTile?.view ?? el.cmTile?.root?.view ?? el.cmView?.view ?? el.cmView?.rootView?.view
        const { from, to } = view.state.selection.main
        const t = view.state.sliceDoc()
        return from === to
          ? t.slice(0, from) + '┃' + t.slice(from)
          : t.slice(0, from) + '⟦' + t.slice(from, to) + '⟧' + t.slice(to)
      })
    await driver.press('Control+End')
    await driver.type('/')
    await page.locator('.cm-tooltip-autocomplete li').first().waitFor()
    await page.screenshot({ path: '/tmp/slashshots/menu.png' })
    say(
      (await page.locator('.cm-tooltip-autocomplete ul > *').allInnerTexts())
        .map((t) => t.replace(/\n/g, ' | '))
        .join('\n'),
    )
    const triggers =
      'h1 h2 h3 h4 bullet numbered todo done quote code js python ts divider table timetable timeblock timeline bold italic strike highlight inline note warning tip date datelong time datetime now yesterday tomorrow week year month link new tag embed url image footnote blockref embed'.split(
        ' ',
      )
    for (const [index, trigger] of triggers.entries()) {
      await driver.press('Escape', 'Control+a', 'Delete')
      await driver.type(index % 2 ? 'some text ' : '')
      await driver.type('/' + trigger)
      const option = page.locator('.cm-tooltip-autocomplete li[aria-selected]').first()
      await option.waitFor({ timeout: 5000 }).catch(() => say(`!! no menu for ${trigger}`))
      const title = (await option.innerText().catch(() => '')).replace(/\n/g, ' | ')
      await page.waitForTimeout(100)
      await driver.press('Enter')
      await page.waitForTimeout(150)
      say(`--- /${trigger} → ${title}\n${await text().catch((e) => String(e))}`)
      if (['table', 'timeblock', 'timeline', 'note', 'link'].includes(trigger))
        await page.screenshot({ path: `/tmp/slashshots/${trigger}.png` })
    }
  } finally {
    say(driver.log.slice(-1500))
    await driver.close()
  }
  expect(1).toBe(1)
})
