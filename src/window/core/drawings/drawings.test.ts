import lzString from 'lz-string'
import { expect, test, vi } from 'vitest'
import { createFakeBridge } from '../testing/fake-bridge.ts'
import { createFsDriver } from '../runtime/files.ts'
import { createCanvasController } from './canvas-controller.ts'
import { buildExcalidrawMarkdown, parseExcalidrawMarkdown } from './drawing-markdown.ts'
import { excalidrawDrawingFile } from './drawing-file.ts'
import { EMPTY_DRAWING_SCENE, type DrawingElement, type ExcalidrawScene } from './scene.ts'

const text = (id: string, words: string): DrawingElement => ({ id, type: 'text', text: words })
const scene = (...elements: DrawingElement[]): ExcalidrawScene => ({ ...EMPTY_DRAWING_SCENE, elements })
const pack = (drawing: unknown) => lzString.compressToBase64(JSON.stringify(drawing))

const hello = scene(text('a1', 'Hello'), { id: 'r', type: 'rectangle' }, text('b2', 'World\nand moon'))
const helloFile = `---

excalidraw-plugin: parsed
tags: [excalidraw]

---
==⚠  Switch to EXCALIDRAW VIEW in the MORE OPTIONS menu of this document. ⚠==


# Excalidraw Data

## Text Elements
Hello ^a1

World
and moon ^b2
%%
## Drawing
\`\`\`compressed-json
${pack(hello)}
\`\`\`
%%
`

test('our own files have one form, whether new or saved again', async () => {
  expect(await buildExcalidrawMarkdown(hello, lzString)).toBe(helloFile)
  const empty = await excalidrawDrawingFile.createContent()
  expect(empty).toContain('\n## Text Elements\n\n%%\n## Drawing\n')
  for (const [from, to, result] of [
    [empty, hello, helloFile],
    [helloFile, EMPTY_DRAWING_SCENE, empty],
    [helloFile, hello, helloFile],
  ] as const)
    expect(await buildExcalidrawMarkdown(to, lzString, from)).toBe(result)
})

const wrapped = pack(hello).replace(/.{40}/g, '$&\n\n')
const foreign = (
  texts: string,
  payload = wrapped,
  frontMatter = '---\nrange: A---B\ntags: [mine]\n---',
) => `${frontMatter}
==⚠ Another warning ⚠==

My own thoughts about ^a1 and \`\`\`code\`\`\`.

# Excalidraw Data

## Text Elements
${texts}

## Embedded Files
6f1c: [[Harbour.png]]

%%
## Drawing
\`\`\`compressed-json
${payload}
\`\`\`
%%

Notes behind the drawing.`

const moon = scene(text('a1', 'Hello'), text('b2', 'Moon'))
const more = scene(...hello.elements, text('c3', 'New'))

test.each([
  ['changed', moon, 'Hello [[there]] ^a1\n\nMoon ^b2'],
  ['added', more, 'Hello [[there]] ^a1\n\nWorld\nand moon ^b2\n\nNew ^c3'],
  ['removed', scene(hello.elements[2]!), 'World\nand moon ^b2'],
  ['not touched', hello, 'Hello [[there]] ^a1\n\nWorld\nand moon ^b2'],
])('of the file of another program only a text that is %s changes', async (_what, saved, texts) => {
  const before = foreign('Hello [[there]] ^a1\n\nWorld\nand moon ^b2')
  expect(await parseExcalidrawMarkdown(before, lzString)).toEqual(hello)
  expect(await buildExcalidrawMarkdown(saved, lzString, before)).toBe(foreign(texts, pack(saved)))
})

test('line ends stay, and front matter is added where there is none', async () => {
  const windows = foreign('Hello ^a1').replaceAll('\n', '\r\n')
  expect(await excalidrawDrawingFile.parse('a.EXCALIDRAW.MD', windows)).toEqual(hello)
  const saved = await excalidrawDrawingFile.build('a.excalidraw.md', hello, windows)
  expect(saved).toBe(foreign('Hello ^a1', pack(hello)).replaceAll('\n', '\r\n'))
  const bare = helloFile.slice(helloFile.indexOf('==⚠'))
  expect(await buildExcalidrawMarkdown(hello, lzString, bare)).toBe(helloFile)
})

test.each([
  ['a.excalidraw', '{"elements": [', null],
  ['a.excalidraw', '[]', null],
  ['a.excalidraw', '{"elements": {}}', null],
  ['a.excalidraw', '', null],
  ['a.excalidraw', '{}', EMPTY_DRAWING_SCENE.elements],
  ['a.excalidraw', JSON.stringify(hello), hello.elements],
  ['a.excalidraw.md.yorv-lock', helloFile, hello.elements],
  ['a.excalidraw.md', '# A note', null],
  ['a.excalidraw.md', foreign('', '!!!'), null],
  ['a.excalidraw.md', foreign('', pack(hello).slice(0, 80)), null],
])('%s with %j', async (path, stored, elements) => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  expect((await excalidrawDrawingFile.parse(path, stored))?.elements ?? null).toEqual(elements)
})

test('new drawings take a free name in the attachment folder', async () => {
  const { bridge, files } = createFakeBridge({ vaultPath: '/v', notes: { 'Secret/folder.yorv-keys': '' } })
  vi.stubGlobal('window', { appBridge: bridge })
  let folder = 'vault'
  let vault: string | null = '/v'
  const controller = createCanvasController({
    fs: createFsDriver(),
    getVaultPath: () => vault,
    getSetting: (key) => (key === 'files.attachmentFolder' ? folder : 'assets'),
  })
  const [plan, ...others] = await Promise.all(['Plan', 'Plan', 'Plan'].map((name) => controller.create(null, name)))
  expect(plan).toEqual({
    success: true,
    filePath: '/v/attachments/Plan.excalidraw.md',
    relativePath: 'attachments/Plan.excalidraw.md',
  })
  await controller.create('/v/a/n.md', ' ')
  folder = 'same'
  await controller.create(null, 'a/b:c')
  await controller.create('/v/a/n.md', 'Beside')
  const secret = await controller.create('/v/Secret/n.md.yorv-lock', 'Map')
  expect([others.length, secret]).toMatchObject([2, { relativePath: 'Secret/Map.excalidraw.md' }])
  expect([...files.keys()].slice(1)).toEqual([
    '/v/attachments/Plan.excalidraw.md',
    '/v/attachments/Plan-1.excalidraw.md',
    '/v/attachments/Plan-2.excalidraw.md',
    '/v/attachments/drawing.excalidraw.md',
    '/v/attachments/a-b-c.excalidraw.md',
    '/v/a/Beside.excalidraw.md',
    '/v/Secret/Map.excalidraw.md.yorv-lock',
  ])
  vault = null
  expect(await controller.create(null)).toEqual({ success: false, error: 'No vault configured' })
})
