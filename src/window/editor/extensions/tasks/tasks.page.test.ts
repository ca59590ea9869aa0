import { expect, test } from 'vitest'
import { addDaysToDate, todayDateString } from '#shared/paths/index.ts'
import { editorBench, type Part } from '#tests/editor-bench/index.ts'

const today = todayDateString()
const base: Part = [
  'extensions/setup/base-setup.ts',
  'baseEditorSetup',
  { autoPairBrackets: true, useTabs: true, tabSize: 4 },
]
const editor: Part[] = [
  base,
  ['extensions/live-preview/live-preview-extensions.ts', 'livePreviewExtensions'],
  ['extensions/tasks/due-badges.ts', 'dueBadgeExtension'],
]
const preview: Part[] = [
  ...editor,
  ['extensions/live-preview/preview-state.ts', 'previewModeFacet', true],
  ['/tests/editor-bench/setups.ts', 'readOnly'],
]
const embed: Part[] = [...preview, ['/tests/editor-bench/setups.ts', 'notEditable']]

const bench = editorBench()

const boxes = () => bench.page.getByRole('checkbox')
const menuRow = (name: string | RegExp) => bench.page.getByRole('menuitem', { name, exact: true })
/** What the reader sees of each line. */
const lines = () =>
  bench.run((view) =>
    [...view.contentDOM.children].map((line) => (line as HTMLElement).innerText.trim().replace(/\s+/g, ' ')),
  )

test('known markers become icons until the cursor comes to them', async () => {
  await bench.open('- [ ] a\n* [X]  b\n+ [!] c\n1. [ ] d\n- [q] e\n- [ ]\n> [!tip] t\n> - [-] f\n\n|', editor)
  const icons = await bench.run((view) =>
    [...view.dom.querySelectorAll('.cm-task-checkbox')].map((icon) =>
      [icon.role, icon.ariaLabel, icon.ariaChecked].join(),
    ),
  )
  expect(icons).toEqual([
    'checkbox,Incomplete task,false',
    'checkbox,Completed task,true',
    'img,Important,',
    'checkbox,Cancelled,true',
  ])
  expect((await lines()).slice(0, 6)).toEqual(['a', 'b', 'c', '1. [ ] d', '• [q] e', '• [ ]'])
  await bench.open('- [ ] |a', editor)
  expect(await lines()).toEqual(['a'])
  await bench.page.keyboard.press('ArrowLeft')
  expect(await lines()).toEqual(['- [ ] a'])
})

test('a click leaves the cursor in the words of its task', async () => {
  await bench.open('- [ ] pa|y 🔁 every day', editor)
  await boxes().click()
  expect(await bench.text()).toBe(`- [ ] pay 🔁 every day\n- [x] pa|y 🔁 every day ✅ ${today}`)
})

test('a second click in the same place is for the task that was clicked first, until the pointer leaves it', async () => {
  const text = '- [ ] pay 🔁 every day\n- [ ] go 🏁 delete\n- [ ] rest\n|'
  await bench.open(text, editor)
  const { mouse } = bench.page
  const centre = async (row: number) => {
    const { x, y, width, height } = (await boxes().nth(row).boundingBox())!
    return [x + width / 2, y + height / 2] as const
  }
  const click = async (place: readonly [number, number]) => {
    await mouse.move(...place)
    await mouse.down()
    await mouse.up()
    // The next click is no part of a double click.
    await bench.run(() => new Promise((resolve) => setTimeout(resolve, 600)))
    return bench.text()
  }
  const [first, second] = [await centre(0), await centre(1)]
  const paid = text.replace('- [ ] pay 🔁 every day', `- [ ] pay 🔁 every day\n- [x] pay 🔁 every day ✅ ${today}`)
  expect(await click(first)).toBe(paid)
  expect(await click(first)).toBe(text)
  expect(await click(first)).toBe(paid)
  await click(first)
  const gone = text.replace('- [ ] go 🏁 delete\n', '')
  expect(await click(second)).toBe(gone)
  expect(await click(second)).toBe(gone)
  await mouse.move(0, 0)
  expect(await click(second)).toBe(gone.replace('- [ ] rest', `- [x] rest ✅ ${today}`))
})

test.each([
  ['- [ ] a', `- [x] a ✅ ${today}`],
  ['- [/] a ^b', `- [x] a ✅ ${today} ^b`],
  ['- [-] a ❌ 2025-01-01', '- [ ] a'],
  ['- [ ] a 🔁 every day', `- [ ] a 🔁 every day\n- [x] a 🔁 every day ✅ ${today}`],
  ['- [ ] a 🏁 delete', ''],
])('a click turns %j into %j', async (before, after) => {
  await bench.open(`${before}\n|end`, editor)
  await boxes().first().click()
  expect(await bench.text()).toBe(after ? `${after}\n|end` : '|end')
  await bench.page.keyboard.press('Control+z')
  expect(await bench.text()).toContain(before)
})

test('a double click finishes one occurrence, and finishing it again adds no other one', async () => {
  await bench.open('- [ ] a 🔁 every day\n|end', editor)
  const finished = `- [ ] a 🔁 every day\n- [x] a 🔁 every day ✅ ${today}\n|end`
  await boxes().dblclick()
  expect(await bench.text()).toBe(finished)
  await boxes().last().click()
  expect(await bench.text()).toBe('- [ ] a 🔁 every day\n|end')
  await boxes().last().click()
  expect(await bench.text()).toBe(finished)
})

test('the menu changes the line, and writes it in order', async () => {
  await bench.open('x\n- [ ] a 📅 2025-01-01 🔼 ⏳ 2025-01-02|', editor)
  const choose = async (name: string) => {
    await boxes().click({ button: 'right' })
    await menuRow(name).click()
  }
  await boxes().click({ button: 'right' })
  expect(await bench.page.locator('.task-popmenu-row').allInnerTexts()).toEqual(
    `Mark done, Start (in progress), Cancel, Highest\n🔺, High\n⏫, Medium\n🔼, Low\n🔽, Lowest\n⏬, None, Change due date,
Clear due date, Reschedule, Clear scheduled date, Go to source note, Delete task`.split(/,\s/),
  )
  expect(await bench.page.locator('.task-popmenu-row-active').innerText()).toContain('Medium')
  await bench.page.keyboard.press('Escape')
  await bench.page.locator('.task-popmenu').waitFor({ state: 'detached' })

  await choose('None')
  expect(await bench.text()).toBe('x\n- [ ] a ⏳ 2025-01-02 📅 2025-01-01|')
  await boxes().click({ button: 'right' })
  await bench.page.locator('.cm-task-context-due-input').first().fill('2025-02-03')
  await choose('Start (in progress)')
  expect(await bench.text()).toBe('x\n- [/] a ⏳ 2025-01-02 📅 2025-02-03|')
  await choose('Delete task')
  expect(await bench.text()).toBe('x\n|')

  await bench.open('- [ ] a\n  - [ ] b  \n    - [ ] c|\n\n      d\n- e', editor)
  await boxes().nth(1).click({ button: 'right' })
  await menuRow('Delete task').click()
  expect(await bench.text()).toBe('- [ ] a\n  - [ ] c|\n\n    d\n- e')
})

test('a menu that outlives its line changes nothing', async () => {
  await bench.open('- [ ] a\n- [ ] b', editor)
  await boxes().last().click({ button: 'right' })
  await bench.run((view) => view.dispatch({ changes: { from: 0, to: 8 } }))
  await menuRow('Delete task').click()
  expect(await bench.text()).toBe('|- [ ] b')
})

test('a preview changes tasks by the menu only, an embedded note not at all', async () => {
  const text = '- [ ] a due:2025-01-01'
  const written = () => bench.run((view) => view.state.doc.toString())
  for (const [parts, after] of [
    [preview, '- [-] a 📅 2025-01-01'],
    [embed, text],
  ] as const) {
    await bench.open(text, [...parts])
    await boxes().click()
    expect(await written()).toBe(text)
    await boxes().click({ button: 'right' })
    if (parts === preview) await menuRow('Cancel').click()
    expect(await bench.page.locator('.task-popmenu').count()).toBe(0)
    expect((await written()).replace(/ ❌.*/, '')).toBe(after)
    if (parts === preview) continue
    await bench.page.locator('.cm-task-due-input').evaluate((input: HTMLInputElement) => {
      input.value = '2026-01-01'
      input.dispatchEvent(new Event('change'))
    })
    expect(await written()).toBe(text)
  }
})

test('plain words for dates and priorities are badges', async () => {
  const text = `- [ ] a @task:Ab3dE5f7 !high due:2020-03-04T09:00 created:2020-01-01 me@task.org
- [x] b completed:2020-03-04
* [ ] c due:2020-03-04

`
  await bench.open(`${text}|`, editor)
  expect((await lines()).slice(0, 3)).toEqual([
    'a high Mar 4, 2020 me@task.org',
    'b completed:2020-03-04',
    'c due:2020-03-04',
  ])
  await bench.page.locator('.cm-task-due-input').fill('2020-03-05')
  expect(await bench.text()).toBe(`${text.replace('03-04T09:00', '03-05')}|`)
  await bench.run((view) => (view.focus(), view.dispatch({ selection: { anchor: 7 } })))
  await expect
    .poll(async () => (await lines())[0])
    .toBe('a @task:Ab3dE5f7 !high due:2020-03-05 created:2020-01-01 me@task.org')
})

test.each([
  ['End', 's', '- [ ] call s| @task:Ab3dE5f7 created:2024-04-20'],
  ['End', 'Backspace', '- [ ] call @task:Ab3dE5f7 created:2024-04-2|'],
  ['Shift+End', 'Delete', '- [ ] ca|'],
])('%s and %s leave no half of an id in the line of an older task', async (end, key, after) => {
  await bench.open('- [ ] ca|ll @task:Ab3dE5f7 created:2024-04-20', [wholeEditor])
  await bench.page.keyboard.press(end)
  await bench.page.keyboard.press(key)
  expect(await bench.text()).toBe(after)
})

test('words that are no field of a task stay as they are written', async () => {
  const text = ['Read p3', '`p1 !high` [[due:2020-03-04]]', 'a !high, b', 'a !low !high', 'a p3 @task:Ab3dE5f7']
  const code = '```\n- [ ] a !high 📅 2020-03-04\n```'
  await bench.open(`${text.map((line) => `- [ ] ${line}`).join('\n')}\n${code}\n|`, editor)
  expect((await lines()).slice(0, 7)).toEqual([
    'Read p3',
    'p1 !high due:2020-03-04',
    'a !high, b',
    'a !low high',
    'a low',
    expect.any(String),
    '- [ ] a !high 📅 2020-03-04',
  ])
})

test('the dates and priorities that Yorv writes are drawn alike, where they count', async () => {
  const text = `- [ ] a 🆔 a1b2c3 ⏫ ➕ 2020-01-01 ⏳ 2020-03-02 📅 2020-03-04 #home ^b
* [x] b 🔺 ✅ 2020-03-05
- [ ] the sign 📅 2020-03-04 means a date
no task 📅 2020-03-04

`
  await bench.open(`${text}|`, editor)
  expect((await lines()).slice(0, 4)).toEqual([
    'a high ⏳ Mar 2, 2020 Mar 4, 2020 #home ^b',
    'b urgent ✅ Mar 5, 2020',
    'the sign 📅 2020-03-04 means a date',
    'no task 📅 2020-03-04',
  ])
  await bench.page.locator('.cm-task-due-input').fill('2020-04-01')
  expect(await bench.text()).toBe(`${text.replace('📅 2020-03-04', '📅 2020-04-01')}|`)
  await bench.run((view) => (view.focus(), view.dispatch({ selection: { anchor: 7 } })))
  await expect.poll(async () => (await lines())[0]).toContain('📅 2020-04-01')
})

test('"due:" fills in tomorrow', async () => {
  const type = async (text: string) => {
    await bench.open(text, editor)
    await bench.page.keyboard.type('due:')
    await bench.page.waitForTimeout(30)
    return bench.text()
  }
  await type('- [ ] a |')
  await expect.poll(bench.text).toBe(`- [ ] a due:${addDaysToDate(today, 1)}|`)
  expect(await type('* [ ] a |')).toBe('* [ ] a due:|')
  expect(await type('- [ ] a |b')).toBe('- [ ] a due:|b')
  expect(await type('- [ ] a | b')).toBe('- [ ] a due:| b')
})

const wholeEditor: Part = ['/tests/editor-bench/setups.ts', 'wholeEditor']

const paste = (text: string) =>
  bench.run(({ contentDOM }, given) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', given!)
    contentDOM.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }, text)

test.each([
  [' #home', ' due:TOMORROW #home|'],
  [', b', ', b| due:TOMORROW'],
  [' - b', ' due:TOMORROW - b|'],
  ['T10:00 b', ' due:TOMORROWT10:00 b|'],
  [' rent or gas', ' due: rent or gas|'],
  [' $500', ' due: $500|'],
  [' (rent)', ' due: (rent)|'],
  [' *rent* or gas', ' due: *rent* or gas|'],
  [' 2031-01-05', ' due: 2031-01-05|'],
  ['2031-01-05 b', ' due:2031-01-05 b|'],
  ['Tuesday', ' due:Tuesday|'],
])('%j behind "due:" makes it %j', async (typed, expected) => {
  await bench.open('- [ ] a |', [wholeEditor])
  const { keyboard } = bench.page
  await keyboard.type('due:')
  await expect.poll(bench.text).toMatch(/\d\|$/)
  await keyboard.type(typed)
  expect(await bench.text()).toBe(`- [ ] a${expected.replace('TOMORROW', addDaysToDate(today, 1))}`)
})

test('pasted words and marks of a shortcut behind "due:" take the date away, too', async () => {
  const { keyboard } = bench.page
  await bench.open('- [ ] a |', [wholeEditor])
  await keyboard.type('due: ')
  await paste('2031-01-05')
  expect(await bench.text()).toBe('- [ ] a due: 2031-01-05|')
  await bench.open('- [ ] a |', [wholeEditor])
  await keyboard.type('due: ')
  await keyboard.press('Control+b')
  await keyboard.type('rent')
  await keyboard.press('Control+b')
  await keyboard.type(' b')
  expect(await bench.text()).toBe('- [ ] a due: **rent** b|')
})

test('composed words behind "due:" take the date away, too', async () => {
  await bench.open('- [ ] a |', editor)
  await bench.page.keyboard.type('due:')
  await expect.poll(bench.text).toMatch(/\d\|$/)
  const keyboard = await bench.page.context().newCDPSession(bench.page)
  for (const text of ['n', '日', '日记'])
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await keyboard.send('Input.insertText', { text: '日记' })
  await expect.poll(bench.text).toBe('- [ ] a due:日记|')
})

test.each([
  ['- [ ] a 🔁 every day 📅 2026-12-29|', ' and b', '- [ ] a and b| 🔁 every day 📅 2026-12-29'],
  ['- [ ] a ⏫ 📅 2026-12-29 #home| ^c', ' (b', '- [ ] a (b|) ⏫ 📅 2026-12-29 #home ^c'],
  ['- [ ] a ⏫| 📅 2026-12-29', ', b', '- [ ] a, b| ⏫ 📅 2026-12-29'],
  ['- [ ] ⏫|', ' b', '- [ ] b| ⏫'],
  ['- [ ] a 📅 2026-12-29|', ' 🔁 every 2 weeks', '- [ ] a 🔁 every 2 weeks| 📅 2026-12-29'],
  ['- [ ] a 📅 2026-12-29|', ' #home', '- [ ] a #home| 📅 2026-12-29'],
  ['- [ ] a ⏫|', ' (b\nc', '- [ ] a (b ⏫\n- [ ] c|'],
  ['- [ ] a ⏫ 📅 2026-12-29|', ' b\nc', '- [ ] a b ⏫ 📅 2026-12-29\n- [ ] c|'],
  ['- [ ] a| b ⏫', '\n', '- [ ] a\n- [ ] | b ⏫'],
  ['- [ ] a ⏫ 📅 2026-12-2|', '8', '- [ ] a ⏫ 📅 2026-12-28|'],
  ['- [ ] the sign 📅 2026-12-29 means| a date', ' that', '- [ ] the sign 📅 2026-12-29 means that| a date'],
  ['```\n- [ ] a ⏫|\n```', ' b', '```\n- [ ] a ⏫ b|\n```'],
])('in %j the typed %j leaves the fields of the task at its end', async (before, typed, after) => {
  await bench.open(before, [wholeEditor])
  await bench.page.keyboard.type(typed)
  expect(await bench.text()).toBe(after)
})

test('composed and pasted words go before the fields of a task, too, and can be undone at once', async () => {
  await bench.open('- [ ] a ⏫ |', [wholeEditor])
  const keyboard = await bench.page.context().newCDPSession(bench.page)
  for (const text of ['r', '日', '日记'])
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  expect(await bench.text()).toBe('- [ ] a ⏫ 日记|')
  await keyboard.send('Input.insertText', { text: '日记' })
  await expect.poll(bench.text).toBe('- [ ] a 日记| ⏫')
  await bench.page.keyboard.press('Control+z')
  expect(await bench.text()).toBe('- [ ] a ⏫ |')
  await paste('and b')
  await expect.poll(bench.text).toBe('- [ ] a and b| ⏫')
  await bench.page.keyboard.press('Control+z')
  expect(await bench.text()).toBe('- [ ] a ⏫ |')
})
