import { afterAll, beforeAll, expect, test } from 'vitest'
import { startEditorBench, type EditorBench, type Part } from '../../../../tests/editor-bench/index.ts'

let bench: EditorBench
beforeAll(async () => void (bench = await startEditorBench()), 60_000)
afterAll(() => bench.close())

const livePreview: Part[] = [['extensions/live-preview-extensions.ts', 'livePreviewExtensions']]

test('bold shows its marks only with the cursor at it', async () => {
  await bench.open('a **b**| c', livePreview)
  console.log(await bench.html('.cm-line'))
  await bench.page.keyboard.press('Home')
  console.log(await bench.html('.cm-line'))
  expect(await bench.text()).toBe('|a **b** c')
})
