import type { EditorState, Extension } from '@codemirror/state'
import { expect, test } from 'vitest'
import { editorBench } from '#tests/editor-bench/index.ts'

const bench = editorBench()

/** Types into the editor with all its parts; other keys stand in ‹›. */
async function write(text: string, typed: string) {
  await bench.open(text, [['/tests/editor-bench/setups.ts', 'wholeEditor']])
  for (const [index, part] of typed.split(/[‹›]/).entries()) {
    await (index % 2 ? bench.page.keyboard.press(part) : bench.page.keyboard.type(part))
  }
}

const shown = () => bench.run((view) => view.contentDOM.innerText)

test.each([
  ['front matter in an empty note', '|', '---\nseen', '---\nseen|'],
  ['front matter above a rule', '|\ntext\n\n---\nmore', '---\nseen', '---\nseen|\ntext\n\n---\nmore'],
  ['back into front matter', '---\na: seen\n---\n|\ntext', '‹Backspace›‹Backspace›', '---\na: seen\n--|\ntext'],
  ['a folded callout', '> [!tip]- Title|', '\nseenn‹Backspace›', '> [!tip]- Title\n> seen|'],
  ['a block of HTML', '|', '<div title=seen', '<div title=seen|'],
  ['behind a timeline', '|', ':::timeline\n:::seen', ':::timeline\n:::\nseen|'],
  ['before a timeline', ':::timeline\n:::\n|', '‹ArrowLeft›‹ArrowLeft›seen', 'seen|\n:::timeline\n:::\n'],
  ['found in a timeline', '|\n:::timeline\nold\n:::', '‹Control+f›old‹Escape›seen', '\n:::timeline\nseen|\n:::'],
])('what is typed is kept and seen: %s', async (_, before, typed, after) => {
  await write(before, typed)
  expect(await bench.text()).toBe(after)
  expect(await shown()).toContain('seen')
})

test.each([
  ['To buy:|', '\n- ', 0],
  ['> To buy:|', '\n-', 0],
  ['Title|', '\n---', 1],
  ['|', '---\na: b\n---', 0],
])('%j and then %j shows %i headings', async (before, typed, count) => {
  await write(before, typed)
  expect(await bench.page.locator('.cm-md-heading').count()).toBe(count)
})

test('a formula shows its source in a note that opens while the editor has the focus', async () => {
  await write('|', '')
  await bench.run(async (view) => {
    const { wholeEditor } = await window.bench.load('/tests/editor-bench/setups.ts')
    const extensions = (wholeEditor as () => Extension)()
    view.setState((view.state.constructor as typeof EditorState).create({ doc: '$x^2$', extensions }))
  })
  await expect.poll(shown).toBe('$x^2$')
})

test('from right to left, code keeps its direction', async () => {
  await write('نص `f()` |', '')
  expect(await bench.page.locator('[dir="rtl"] [dir="ltr"]').innerText()).toBe('f()')
})

const table = '|\n\n| a | b |\n| - | - |\n| one | a brass foot |\n'

test.each([
  ['‹ArrowDown›‹ArrowDown›‹ArrowDown›s‹Control+a›two', '| two | a brass foot |'],
  ['‹ArrowDown›‹ArrowDown›‹ArrowDown›s‹Control+z›‹Control+y›', '| ones | a brass foot |'],
  ['‹ArrowDown›‹ArrowDown›‹Control+f›brass‹Escape›steel', '| one | a steel foot |'],
])('in a table, %j writes %j', async (typed, row) => {
  await write(table, typed)
  expect(await bench.run((view) => view.state.doc.line(5).text)).toBe(row)
})

test('the small print of code is not taken for the height of a line', async () => {
  const lineHeight = async (text: string) => {
    await write(`${text}\n\nA line that is too long to be measured|`, '.')
    return bench.run(
      (view) => new Promise((resolve) => view.requestMeasure({ read: () => resolve(view.defaultLineHeight) })),
    )
  }
  expect(await lineHeight('```\nrun()\n```')).toBe(await lineHeight('plain'))
})

test('the cursor stays in its place when a closed dialog gives the focus back to a busy window', async () => {
  await write('one two|', '')
  await bench.run(async () => {
    const dialog = document.body.appendChild(document.createElement('dialog'))
    dialog.append(document.createElement('input'))
    dialog.showModal()
    await new Promise((resolve) => requestAnimationFrame(resolve))
    dialog.close()
    dialog.remove()
    const end = performance.now() + 300
    while (performance.now() < end);
  })
  await bench.page.keyboard.type('!')
  expect(await bench.text()).toBe('one two!|')
})
