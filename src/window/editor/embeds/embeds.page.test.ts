import { expect, test } from 'vitest'
import { editorBench, type Part } from '#tests/editor-bench/index.ts'

const editor: Part[] = [
  ['extensions/setup/markdown-language.ts', 'markdownLanguageSupport'],
  ['extensions/live-preview/live-preview-extensions.ts', 'livePreviewExtensions'],
  ['embeds/attachments/index.ts', 'attachmentEmbeds'],
  ['embeds/diagrams/index.ts', 'diagrams'],
]
const bench = editorBench()

test('an embed opens where the cursor is, and keeps its element while text above it changes', async () => {
  await bench.open('a|\n\n![[report.docx|Q3 report]]\n\nend', editor)
  const chip = bench.page.getByRole('button', { name: 'Q3 report' })
  const drawn = await chip.elementHandle()
  await bench.page.keyboard.type('bove\nit')
  expect(await drawn!.evaluate((element) => element.isConnected)).toBe(true)
  await chip.click()
  expect(await bench.calls()).toContainEqual(['openExternal', 'yorv-asset://vault/report.docx'])
  expect(await bench.text()).toContain('above\nit|')
  await bench.page.keyboard.press('ArrowDown')
  await chip.waitFor()
  await bench.page.keyboard.press('ArrowDown')
  await chip.waitFor({ state: 'detached' })
  expect(await bench.html('.cm-activeLine, .cm-line')).toContainEqual(expect.stringContaining('report.docx'))
})

test('a file shows how its name really ends, whatever the note calls it', async () => {
  await bench.open('|\n\n![[files/Invoice.pdf.desktop|Invoice.pdf]]\n\n![[a.DOCX|Q3.docx]]', editor)
  const chips = bench.page.locator('.cm-attachment-chip')
  await chips.nth(1).waitFor()
  expect(await chips.allTextContents()).toEqual(['Invoice.pdf.desktop', 'Q3.docx'])
})

test('a note that opens with the cursor in a diagram takes what is typed there', async () => {
  const text = '```mermaid\nflowchart LR\nA --> B\n```\n'
  await bench.open(`|${text}`, editor)
  await bench.run((_view, at) => window.bench.showAgain(at), text.indexOf('A'))
  await bench.page.keyboard.type('C --> ')
  expect(await bench.text()).toBe(text.replace('A', 'C --> |A'))
})

test.each([
  ['photo.png|300', { alt: 'photo.png', width: '300', height: null }],
  ['photo.png|300x200', { alt: 'photo.png', width: '300', height: '200' }],
  ['photo.png|Beach|300', { alt: 'Beach', width: '300', height: null }],
  ['photo.png|0300', { alt: '0300', width: null, height: null }],
])('![[%s]] is a picture of the size that it names', async (embed, size) => {
  // The embed's file never arrives.
  await bench.page.route('**/vault/*', () => {})
  await bench.open(`|\n\n![[${embed}]]`, editor)
  const image = await bench.run((view) => {
    const found = view.dom.querySelector('.cm-attachment-image-element')!
    return Object.fromEntries(['alt', 'width', 'height'].map((name) => [name, found.getAttribute(name)]))
  })
  expect(image).toEqual(size)
})

test('pictures and files are shown in quotes, too', async () => {
  await bench.page.route('**/vault/*', () => {})
  await bench.open('|\n\n> ![Beach](photo.png)\n> ![[all.zip]]', editor)
  await bench.page.getByAltText('Beach').waitFor({ state: 'attached' })
  await bench.page.getByRole('button', { name: 'all.zip' }).waitFor()
})

test('a diagram is drawn without asking the network for anything, and a broken one says what is wrong', async () => {
  const requests: string[] = []
  bench.page.on('request', (request) => requests.push(request.url()))
  const diagram = (text: string) => `\`\`\`mermaid\nflowchart LR\n${text}\n\`\`\`\n\n`
  const outside = 'https://example.org'
  await bench.open(
    diagram(`A["<img src='${outside}/label.png'>Start"] --> B@{ img: "${outside}/shape.png", label: "End" }
  style A fill:url(${outside}/style.svg)`) +
      diagram('%%{init: {"themeCSS": ".node { background: url(' + outside + '/theme.png) }"}}%%\nC --> D') +
      diagram(`%%{init: {"fontFamily": "x; } * { background: url(${outside}/font.png)"}}%%\nE --> F`) +
      diagram(`G@{ label: "}", img: "${outside}/brace.png" }`) +
      diagram(`H@{ "\\x69mg": "${outside}/escape.png", label: "x" }`) +
      diagram('A[Start --> B'),
    editor,
  )
  const drawn = bench.page.locator('.cm-mermaid-rendered')
  await expect.poll(() => drawn.count()).toBe(3)
  expect(await drawn.first().textContent()).toMatch(/Start.*End/s)
  const errors = bench.page.locator('.cm-mermaid-error-detail')
  await expect
    .poll(() => errors.allTextContents())
    .toEqual([
      expect.stringContaining('picture from the web'),
      expect.stringContaining('picture from the web'),
      expect.stringMatching(/^Parse error: [^\n]*A\[Start/),
    ])
  expect(requests.filter((url) => url.startsWith(outside))).toEqual([])
  const ids = await drawn.locator('svg').evaluateAll((pictures) => pictures.map(({ id }) => id))
  expect(new Set(ids).size).toBe(3)
})
