import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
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

const diagram = (text: string) => `\`\`\`mermaid\n${text}\n\`\`\`\n\n`
const drawn = () => bench.page.locator('.cm-mermaid-rendered img')

test('a diagram asks the network for nothing, whatever it names, and a broken one says what is wrong', async () => {
  const asked: (string | undefined)[] = []
  const outside = createServer((request, response) => {
    asked.push(request.url)
    response.end()
  })
  await new Promise<void>((resolve) => outside.listen(0, '127.0.0.1', resolve))
  const at = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`
  const texts = [
    `flowchart LR\nA["<img src='${at}/label.png'>Start"] --> B@{ img: "${at}/shape.png", label: "End" }`,
    `%%{init: {"themeCSS": ".node { background: url(${at}/theme.png) }"}}%%\nflowchart LR\nC --> D`,
    `%%{init: {"fontFamily": "x; } * { background: url(${at}/font.png)"}}%%\nflowchart LR\nE --> F`,
    `flowchart LR\nH@{ "\\x69mg": "${at}/escape.png", label: "x" }`,
    `flowchart LR\nI["<meta http-equiv='refresh' content='0;url=${at}/refresh'>I"]`,
    `stateDiagram-v2\nclassDef x background:image-set("${at}/set.png" 1x),fill:u\\72l(${at}/fill.svg)\n[*] --> J:::x`,
    `sequenceDiagram\nparticipant K\nproperties K: {"icon":"${at}/icon.png"}\nK->>K: hi`,
  ]
  // The editor draws only what is in sight.
  await bench.page.setViewportSize({ width: 900, height: 4000 })
  await bench.open([...texts, 'flowchart LR\nA[Start --> B'].map(diagram).join(''), editor)
  await expect.poll(() => drawn().count(), { timeout: 20_000 }).toBe(texts.length)
  expect(await drawn().evaluateAll((pictures) => pictures.map((picture) => (picture as HTMLImageElement).alt))).toEqual(
    ['Start End', 'C D', 'E F', 'x', 'I', 'J', 'K K hi'],
  )
  await expect
    .poll(() => bench.page.locator('.cm-mermaid-error-detail').allTextContents())
    .toEqual([expect.stringMatching(/^Parse error: [^\n]*A\[Start/)])
  expect(asked).toEqual([])
  outside.close()
  await bench.page.setViewportSize({ width: 900, height: 700 })
})

test('a diagram says so if it can’t be drawn at all, and the next one is drawn', async () => {
  // No frame is open yet in a new page.
  await bench.page.reload()
  await bench.page.route('**/diagram-sandbox.html', (route) => route.abort())
  await bench.open(diagram('flowchart LR\nA --> B'), editor)
  await bench.page.getByText('The frame for diagrams is missing.').waitFor()
  await bench.page.unroute('**/diagram-sandbox.html')
  await bench.open(diagram('flowchart LR\nB --> C'), editor)
  await drawn().waitFor()
})

test('a diagram that takes too long is given up, and the next one is drawn', async () => {
  const events = Array.from({ length: 1500 }, (_, year) => `${year} : Event ${year}`)
  await bench.open('', editor)
  // The window's patience with a diagram ends sooner here.
  await bench.page.evaluate(() => {
    const { setTimeout } = window
    Object.assign(window, {
      setTimeout: (action: () => void, time: number) => setTimeout(action, time === 10_000 ? 100 : time),
      withPatience: () => Object.assign(window, { setTimeout }),
    })
  })
  await bench.open(diagram(`timeline\n${events.join('\n')}`), editor)
  await bench.page.getByText('Diagram Too Large').waitFor()
  await bench.page.evaluate('withPatience()')
  await bench.open(diagram('flowchart LR\nA --> B'), editor)
  await drawn().waitFor()
})

test('a click on a diagram leads into its code, and a wide one scrolls instead of shrinking', async () => {
  const nodes = Array.from({ length: 17 }, (_, number) => `N${number}[Node number ${number}]`)
  const wide = diagram(`flowchart LR\n${nodes.join(' --> ')}`)
  await bench.open(`|Before\n\n${wide}After`, editor)
  await drawn().waitFor()
  const { height, width } = (await bench.page.locator('.cm-mermaid-diagram').boundingBox())!
  expect(height).toBeGreaterThan(30)
  const text = await bench.text()
  for (const x of [5, width - 5]) {
    await bench.page.locator('.cm-mermaid-diagram').click({ position: { x, y: 20 } })
    await drawn().waitFor({ state: 'detached' })
    await bench.page.keyboard.type('!')
    expect(await bench.text()).toBe(text.slice(1).replace('flowchart LR', 'flowchart LR!|'))
    await bench.page.keyboard.press('Backspace')
    await bench.page.keyboard.press('Control+Home')
    await drawn().waitFor()
  }
})

test('words of a diagram can be read on every colour', async () => {
  const styles = 'style A fill:#000\nstyle B fill:#ffe\nstyle C fill:none'
  await bench.open(diagram(`flowchart LR\nA[white] --> B[black]\nC[clear] --> D[plain]\n${styles}`), editor)
  await drawn().waitFor()
  const [white, black, clear, plain] = await drawn().evaluate(async (picture) => {
    const text = await (await fetch((picture as HTMLImageElement).src)).text()
    document.body.insertAdjacentHTML('beforeend', text)
    const svg = document.body.lastElementChild!
    const words = [...svg.querySelectorAll('.nodeLabel p')].map((word) => getComputedStyle(word).color)
    svg.remove()
    return words.map((color) => Number(/\d+/.exec(color)))
  })
  expect(white).toBeGreaterThan(200)
  expect(black).toBeLessThan(80)
  expect(clear).toBe(plain)
})

test('a click on a formula leads into its text', async () => {
  await bench.open('|Before\n\n$$\nx^2\n$$\n\nAfter', editor)
  await bench.page.locator('.cm-math-display').click({ position: { x: 2, y: 10 } })
  await bench.page.locator('.cm-math-display').waitFor({ state: 'detached' })
  expect(await bench.text()).toBe('Before\n\n$$\nx^2|\n$$\n\nAfter')
})
