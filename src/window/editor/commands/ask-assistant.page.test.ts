import { expect, test } from 'vitest'
import { editorBench } from '#tests/editor-bench/index.ts'
import type { SlashCommand } from './slash-command.ts'

const bench = editorBench()

declare global {
  interface Window {
    answerAssistant(answer: object): void
    /** The text that the assistant got. */
    readText: string
    /** The assistant's running requests. */
    requests: Set<string>
  }
}

/** Runs the command that ends at the cursor. The assistant answers only when the test says so. */
async function ask(id: string, text: string) {
  await bench.open(text, [['/tests/editor-bench/setups.ts', 'wholeEditor', {}, '/v/a.md']])
  await bench.run(async (view, id) => {
    window.requests = new Set()
    const ask = (_path: string, text: string, ...rest: unknown[]) => {
      window.readText = text
      window.requests.add(String(rest.at(-1)))
      return new Promise((resolve) => (window.answerAssistant = resolve))
    }
    const endAIRequest = (id: string) => window.requests.delete(id)
    Object.assign(window, { appBridge: { summarizeNote: ask, refineTags: ask, endAIRequest } })
    const { slashCommandRegistry } = await window.bench.load('commands/slash-command-registry.ts')
    const pos = view.state.selection.main.head
    const from = view.state.sliceDoc(0, pos).lastIndexOf('/')
    const command = (slashCommandRegistry as { get(id: string): SlashCommand }).get(id)
    void command.execute({ view, from, pos, selectedText: '', notePath: '/v/a.md', vaultPath: null })
  }, id)
}
const answer = (given: object) => bench.page.evaluate((given) => window.answerAssistant(given), given)

test('the answer comes to its place, whatever is typed meanwhile', async () => {
  await ask('ai-summarize', 'one\n/sum|\ntwo')
  const shown = bench.page.getByText('Generating summary...')
  await shown.waitFor()
  expect([await bench.text(), await bench.page.evaluate(() => window.readText)]).toEqual(['one\n|\ntwo', 'one\n\ntwo'])
  await bench.page.keyboard.press('Control+Home')
  await bench.page.keyboard.type('First ')
  await answer({ summary: 'Short\nand good' })
  await expect.poll(bench.text).toBe('First |one\n> **Summary**\n> Short\n> and good\n\n\ntwo')
  expect(await shown.count()).toBe(0)
})

test('a command that is undone ends its request, and an answer that comes all the same leaves the note alone', async () => {
  await ask('ai-summarize', 'one\n/sum|\ntwo')
  const shown = bench.page.getByText('Generating summary...')
  await shown.waitFor()
  const countRequests = () => bench.page.evaluate(() => window.requests.size)
  expect(await countRequests()).toBe(1)
  await bench.page.keyboard.press('Control+z')
  expect(await countRequests()).toBe(0)
  expect([await bench.text(), await shown.count()]).toEqual(['one\n/sum|\ntwo', 0])
  await answer({ summary: 'Late' })
  await bench.run(() => new Promise((resolve) => setTimeout(resolve, 10)))
  expect(await bench.text()).toBe('one\n/sum|\ntwo')
})

test('a note that is shown again still waits for its answer', async () => {
  await ask('ai-summarize', 'one /sum|\ntwo')
  await bench.page.evaluate(() => window.bench.showAgain(0))
  await bench.page.getByText('Generating summary...').waitFor()
  await answer({ summary: 'Late' })
  await expect.poll(bench.text).toContain('\n\n> **Summary**\n> Late')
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
