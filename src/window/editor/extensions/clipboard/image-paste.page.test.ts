import { beforeEach, expect, test } from 'vitest'
import { editorBench } from '#tests/editor-bench/index.ts'

const bench = editorBench()

declare global {
  interface Window {
    savings: ((path: string | null) => void)[]
  }
}

beforeEach(() =>
  bench.page.evaluate(() => {
    window.savings = []
    const save = () =>
      new Promise<{ success: true; relativePath: string } | { success: false }>((resolve) =>
        window.savings.push((path) => resolve(path ? { success: true, relativePath: path } : { success: false })),
      )
    window.imagePaste = { save }
  }),
)

const open = (text: string) => bench.open(text, [['/tests/editor-bench/setups.ts', 'imagePasteEditor']])

const paste = () =>
  bench.run(async (view) => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['x'], 'x.jpg', { type: 'image/jpeg' }))
    const count = window.savings.length
    view.contentDOM.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
    while (window.savings.length === count) await new Promise((resolve) => setTimeout(resolve))
  })

const save = (index: number, path: string | null) =>
  bench.page.evaluate(
    ([index, path]) => {
      window.savings[index!]!(path!)
      return new Promise<void>((resolve) => setTimeout(resolve, 10))
    },
    [index, path] as [number, string | null],
  )

test('images that are saved in another order keep their places, whatever is typed meanwhile', async () => {
  await open('one|')
  await paste()
  await bench.page.keyboard.type(' and ')
  await paste()
  await bench.page.keyboard.press('Home')
  await bench.page.keyboard.type('Look: ')
  expect(await bench.text()).toBe('Look: |one and ')
  expect(await bench.html('.cm-awaited-text')).toHaveLength(2)
  await save(1, 'my images/b (1).png')
  await save(0, 'a.png')
  expect(await bench.text()).toBe('Look: |one![](a.png) and ![](my%20images/b%20%281%29.png)')
  for (let count = 0; count < 2; count++) await paste()
  await save(2, 'c.png')
  await save(3, 'd.png')
  expect(await bench.text()).toContain('Look: ![](c.png)![](d.png)|one')
})

test('the cursor stays behind the image, and undoing takes the image away', async () => {
  await open('a|')
  await paste()
  await save(0, 'x.png')
  expect(await bench.text()).toBe('a![](x.png)|')
  await bench.page.keyboard.press('Control+z')
  expect(await bench.text()).toBe('a|')
})

test('a table is pasted as such, although its program copies a picture of it, too', async () => {
  await bench.open('|', [
    ['/tests/editor-bench/setups.ts', 'imagePasteEditor'],
    ['extensions/clipboard/clipboard.ts', 'clipboardExtension'],
  ])
  const pictures = await bench.run((view) => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['x'], 'image.png', { type: 'image/png' }))
    clipboardData.setData('text/html', '<table><tr><td>1<td>2</table>')
    view.contentDOM.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
    return window.savings.length
  })
  expect([pictures, await bench.text()]).toEqual([0, '| 1 | 2 |\n| --- | --- ||'])
})

test('pictures within a pasted text are saved in their places', async () => {
  await bench.open('|', [
    ['/tests/editor-bench/setups.ts', 'imagePasteEditor'],
    ['extensions/clipboard/clipboard.ts', 'clipboardExtension'],
  ])
  await bench.run(async (view) => {
    const clipboardData = new DataTransfer()
    const picture = `<img src="data:image/png;base64,${'AAAA'.repeat(300)}">`
    clipboardData.setData('text/html', `<p>a ${picture}</p><p>b ${picture} c</p>`)
    view.contentDOM.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
    while (window.savings.length < 2) await new Promise((resolve) => setTimeout(resolve))
  })
  await save(1, '2.png')
  await save(0, '1.png')
  expect(await bench.text()).toBe('a ![](1.png)\n\nb ![](2.png) c|')
})

test('a failed save leaves no trace', async () => {
  await open('a|')
  await paste()
  await save(0, null)
  expect(await bench.text()).toBe('a|')
})

test('a text that is awaited also comes into a note that can only be read meanwhile', async () => {
  await bench.open('a|', [
    ['/tests/editor-bench/setups.ts', 'imagePasteEditor'],
    ['extensions/setup/markdown-language.ts', 'markdownLanguageSupport'],
    ['extensions/setup/access.ts', 'asReadOnly', true],
  ])
  await bench.page.evaluate(async () => {
    const { awaitText } = await window.bench.load('extensions/awaited-text.ts')
    await (awaitText as typeof import('../awaited-text.ts').awaitText)(window.bench.view, {
      label: '',
      from: 1,
      to: 1,
    })('b')
  })
  expect(await bench.text()).toBe('ab|')
})
