import { expect, test } from 'vitest'
import { editorBench } from '#tests/editor-bench/index.ts'
import type { SlashCommand } from './slash-command.ts'

const bench = editorBench()

declare global {
  interface Window {
    answerAssistant(answer: object): void
  }
}

/** Runs the command that ends at the cursor; the assistant answers when it is told to. */
async function ask(id: string, text: string) {
  await bench.open(text, [['/tests/editor-bench/setups.ts', 'wholeEditor']])
  await bench.run(async (view, id) => {
    const ask = () => new Promise((resolve) => (window.answerAssistant = resolve))
    Object.assign(window, { appBridge: { summarizeNote: ask, refineTags: ask } })
    const { slashCommandRegistry } = await window.bench.load('commands/slash-command-registry.ts')
    const pos = view.state.selection.main.head
    const from = view.state.sliceDoc(0, pos).lastIndexOf('/')
    const command = (slashCommandRegistry as { get(id: string): SlashCommand }).get(id)
    void command.execute({ view, from, pos, selectedText: '', notePath: null, vaultPath: null })
  }, id)
}
const answer = (given: object) => bench.page.evaluate((given) => window.answerAssistant(given), given)

test('the answer comes to its place, whatever is typed meanwhile', async () => {
  await ask('ai-summarize', 'one\n/sum|\ntwo')
  expect(await bench.text()).toBe('one\n> Generating summary...\n|\ntwo')
  await bench.page.keyboard.press('Control+Home')
  await bench.page.keyboard.type('First ')
  await answer({ summary: 'Short\nand good' })
  await expect.poll(bench.text).toBe('First |one\n> **Summary**\n> Short\n> and good\n\n\ntwo')
})

test('when the page closes before the answer, nothing of it stays in the note', async () => {
  await ask('ai-summarize', 'one\n/sum|\ntwo')
  const save = (path?: string) =>
    bench.page.evaluate((path) => dispatchEvent(new CustomEvent('yorv-save', { detail: { path, wait() {} } })), path)
  await save('/v/another.md')
  expect(await bench.text()).toContain('Generating')
  await save()
  expect(await bench.text()).toBe('one\n|\ntwo')
  await answer({ summary: 'Late' })
  expect(await bench.text()).toBe('one\n|\ntwo')
})

test.each([
  ['ai-actionitems', { actionItems: ['Pay', 'Call\nAda'] }, 'a \n\n## Action Items\n- [ ] Pay\n- [ ] Call Ada\n|'],
  [
    'ai-actionitems',
    { actionItems: ['![Pay](https://other.example/1)'] },
    'a \n\n## Action Items\n- [ ] [Pay](https://other.example/1)\n|',
  ],
  ['ai-actionitems', { actionItems: [] }, 'a \n\n## Action Items\n- No action items found\n|'],
  ['ai-actionitems', { actionItems: [], error: 'ai-failed' }, 'a |'],
  [
    'ai-tags',
    { confirmed: ['home'], rejected: ['x'], additions: ['#garden plans'] },
    'a \n\nSuggested tags: #home #garden-plans\n|',
  ],
  ['ai-tags', { confirmed: [], rejected: [], additions: [] }, 'a |'],
])('%s with the answer %j', async (id, given, text) => {
  await ask(id, 'a /x|')
  await answer(given)
  await expect.poll(bench.text).toBe(text)
})
