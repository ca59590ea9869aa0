import { expect, test } from 'vitest'
import { editorBench, type Part } from '#tests/editor-bench/index.ts'

const editor: Part[] = [
  ['extensions/setup/markdown-language.ts', 'markdownLanguageSupport'],
  ['extensions/live-preview/live-preview-extensions.ts', 'livePreviewExtensions'],
  ['embeds/drawings/index.ts', 'drawingEmbeds'],
]
const bench = editorBench()

test.each([
  ['![[Sketch.excalidraw]] and ![[a/Sketch.EXCALIDRAW.MD|Mine]]', ['Sketch.excalidraw', 'a/Sketch.EXCALIDRAW.MD']],
  ['```\n![[Sketch.excalidraw|]]\n```\n\\![[b.excalidraw]]', ['Sketch.excalidraw', 'b.excalidraw']],
  ['![[Sketch.excalidraw.png]] ![[Note]] [[Sketch.excalidraw]]', []],
  ['![[<img src=x>.excalidraw]]', ['<img src=x>.excalidraw']],
])('drawings in %j', async (text, targets) => {
  await bench.open(`|\n\n${text}`, editor)
  const drawn = bench.page.locator('.cm-excalidraw-error')
  expect(await drawn.allTextContents()).toEqual(targets.map((target) => `Drawing not found${target}`))
})

test('a drawing is text while the cursor is in it, also at its edges', async () => {
  await bench.open('a\n\n![[b.excalidraw]]\n|', editor)
  const drawn = bench.page.locator('.cm-excalidraw-container')
  await drawn.waitFor()
  await bench.page.keyboard.press('ArrowLeft')
  await drawn.waitFor({ state: 'detached' })
  await bench.page.keyboard.press('ArrowRight')
  await drawn.waitFor()
  await drawn.click()
  expect(await bench.text()).toBe('a\n\n![[b.excalidraw]]\n|')
})
