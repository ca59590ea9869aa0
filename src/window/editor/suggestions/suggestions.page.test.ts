import type { EditorState } from '@codemirror/state'
import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { editorBench } from '#tests/editor-bench/index.ts'
import type { SettingsMap } from '#shared/settings/index.ts'

const bench = editorBench()

const ghost = '.cm-local-suggestion'

async function open(settings: Partial<SettingsMap>) {
  await answerAsMainProcess()
  await bench.open('|', [['/tests/editor-bench/setups.ts', 'wholeEditor', settings, 'Trips.md']])
}

/** A spell checker that knows one mistake, and a model that always goes on in the same way. */
const answerAsMainProcess = () =>
  bench.page.evaluate(() => {
    const asked: unknown[] = []
    const onPartial: ((partial: object) => void)[] = []
    const answers = {
      inlineAutocorrectSuggestions: async (word: string) => ({ suggestions: word === 'wrold' ? ['world'] : [] }),
      localSuggestionModelStatus: async () => ({ state: 'ready' }),
      localSuggestionModelWarmup: async () => ({ success: true }),
      onLocalSuggestionPartial: (listener: (partial: object) => void) => {
        onPartial.push(listener)
        return () => onPartial.splice(onPartial.indexOf(listener), 1)
      },
      localSuggestionGenerate({ prefix, requestId }: { prefix: string; requestId: string }) {
        asked.push(prefix)
        for (const listener of onPartial) listener({ requestId, suggestion: ' to Kiel', latencyMs: 1 })
        // The stream comes first, the answer after the test has seen it.
        return new Promise((resolve) =>
          Object.assign(window, {
            finish: () => resolve({ success: true, suggestion: ' to Kiel\nand back', latencyMs: 5 }),
          }),
        )
      },
      localSuggestionGenerationCancel: async ({ requestId }: { requestId: string }) => {
        asked.push(`cancelled ${requestId.replace(/-\d+-\d+$/, '')}`)
        return { success: true }
      },
    }
    Object.assign(window, { appBridge: answers, asked })
  })

test.each([
  ['Hello wrold', ['Tab', '!'], 'Hello world!|'],
  ['Hello wrold ', ['Tab', '!'], 'Hello world !|'],
  ['Hello wrold', ['Escape', '!'], 'Hello wrold!|'],
] as const)('a correction is offered: %j %j', async (typed, keys, text) => {
  await open({})
  await bench.page.keyboard.type(typed)
  await bench.page.locator('.cm-correction', { hasText: '→ world' }).waitFor()
  expect(await accessibilityFaults(bench.page)).toEqual([])
  for (const key of keys) await bench.page.keyboard.press(key)
  expect(await bench.text()).toBe(text)
})

test('in a list Tab indents, whatever the last word is', async () => {
  await open({})
  await bench.page.keyboard.type('- wrold')
  const isChecking = () =>
    bench.run(async (view) => {
      const { hasAutocorrectState } = await window.bench.load('suggestions/inline-autocorrect.ts')
      return (hasAutocorrectState as (state: EditorState) => boolean)(view.state)
    })
  await expect.poll(isChecking).toBe(false)
  await bench.page.keyboard.press('Tab')
  expect(await bench.text()).toBe('\t- wrold|')
})

test('a word is corrected by itself after a space, and not again once that is undone', async () => {
  await open({ 'editor.inlineAutocorrect': 'automatic' })
  await bench.page.keyboard.type('Hello wrold ')
  await expect.poll(bench.text).toBe('Hello world |')
  await bench.page.keyboard.press('Control+z')
  expect(await bench.text()).toBe('Hello wrold |')
  await bench.page.keyboard.type('and wrold ')
  await expect.poll(bench.text).toBe('Hello wrold and world |')
})

test('the text goes on in grey, and is taken word by word or whole', async () => {
  const { page } = bench
  await open({ 'editor.localSuggestionsEnabled': true })
  await page.keyboard.type('We sail now')
  await page.locator(ghost, { hasText: /^ to Kiel$/ }).waitFor()
  await page.evaluate('finish()')
  await page.locator(ghost, { hasText: 'to Kiel ↵' }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.keyboard.press('Tab')
  expect(await bench.text()).toBe('We sail now to|')
  await page.keyboard.press('Control+Enter')
  expect(await bench.text()).toBe('We sail now to Kiel\nand back|')

  await page.keyboard.type('.')
  await expect.poll(() => page.evaluate('asked.at(-1)')).toMatch(/back\.$/)
  await page.locator(ghost).waitFor()
  await page.keyboard.press('Escape')
  await page.evaluate('finish()')
  expect(await page.evaluate('asked.at(-1)')).toBe('cancelled local-suggestion')
  expect(await page.locator(ghost).count()).toBe(0)
})
