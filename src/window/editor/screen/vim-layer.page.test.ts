import { expect, test } from 'vitest'
import { editorBench } from '#tests/editor-bench/index.ts'

const bench = editorBench()

async function run(text: string, command: string) {
  await bench.open(text, [['/tests/editor-bench/setups.ts', 'wholeEditor', { 'editor.vimMode': true }]])
  await bench.page.keyboard.type(command)
  await bench.page.keyboard.press('Enter')
}

test.each([
  ['|a a\nb\na a', ':%s/a/long/g', 'long long\nb\nlong |long'],
  ['|a a\na a\na', ':1,2s/a/b/', 'b a\n|b a\na'],
  ['|a b\na b', ':%s/(\\w) b/$1\\n/', 'a\n\n|a\n'],
  ['|a\nb\nc', ':%s/\\n//g', 'ab|c'],
  ['|baac', ':s/a*/-/g', '-b-c|-'],
  ['|a', ':%s/x/y/g', '|a'],
])('in %j the command %s makes %j', async (text, command, result) => {
  await run(text, command)
  await expect.poll(bench.text).toBe(result)
})

test('thousands of replacements are one change, which can be undone', async () => {
  const text = 'one two\n'.repeat(12_000)
  await run(`|${text}`, ':%s/two/three/g')
  await expect.poll(bench.text).toContain('one |three\n')
  await bench.page.keyboard.press('u')
  expect((await bench.text()).replace('|', '')).toBe(text)
})

test('the keys for a new note and the command palette stay with the window', async () => {
  await bench.open('|a\nb', [['/tests/editor-bench/setups.ts', 'wholeEditor', { 'editor.vimMode': true }]])
  await bench.page.evaluate(() =>
    addEventListener('keydown', (event) => {
      if (!event.ctrlKey || event.key === 'Control') return
      event.preventDefault()
      document.title += event.key
    }),
  )
  await bench.page.keyboard.press('Control+n')
  await bench.page.keyboard.press('Control+p')
  expect(await bench.page.title()).toMatch(/np$/)
  expect(await bench.text()).toBe('|a\nb')
})

test.each([
  ['g g i X', 'Xone'],
  ['g g O X', 'X\none'],
  ['j O X', 'one\nX\ntwo'],
  ['i Control+Home X', 'Xone'],
])('folded properties stay whole with the keys %s', async (keys, start) => {
  const properties = '---\ntags: [a]\n---\n'
  await bench.open(`${properties}|one\ntwo`, [
    ['/tests/editor-bench/setups.ts', 'wholeEditor', { 'editor.vimMode': true }],
  ])
  for (const key of keys.split(' ')) await bench.page.keyboard.press(key)
  expect((await bench.text()).replace('|', '')).toMatch(`${properties}${start}`)
})
