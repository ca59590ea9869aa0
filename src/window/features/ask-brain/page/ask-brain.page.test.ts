import { expect, test } from 'vitest'
import type { AskBrainResult, AskBrainStreamEvent } from '#shared/channels/ask-brain.ts'
import type { ManagedQuotaSnapshot } from '#shared/channels/assistant.ts'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

const NOTES = { 'Garden/Beds/Plan.md': '# Plan\n', 'Garden/Beds.md': '', 'Sea/Boat.md': '# Boat\n' }
const SOURCE = {
  title: 'Plan',
  path: '/vault/Garden/Beds/Plan.md',
  snippet: '---\ntags: x\n---\n# Plan\nBeans first',
  sourceId: 'S1',
}
const answered = (answer: string): AskBrainResult => ({ answer, sources: [SOURCE] })

/** Shows the page with a main process whose answers come from the test. */
async function showPage(quota?: Partial<ManagedQuotaSnapshot>) {
  const asked: {
    question: string
    scope: unknown
    history: string[]
    tell(chunk: object): void
    answer(result: AskBrainResult): void
  }[] = []
  const world = await bench.show('features/ask-brain/page/ask-brain.fixture.tsx', {
    notes: NOTES,
    answers: {
      getAIQuotaSnapshot: async () => (quota ? (quota as ManagedQuotaSnapshot) : null),
      askBrainStream: (question, scope, history, requestId) =>
        new Promise((answer) =>
          asked.push({
            question,
            scope,
            history: (history ?? []).map(({ content }) => content),
            tell: (chunk) => world.send('onAskBrainStreamChunk', { ...chunk, requestId } as AskBrainStreamEvent),
            answer,
          }),
        ),
    },
  })
  const { page } = bench
  const next = async (count: number) => {
    await expect.poll(() => asked.length).toBe(count)
    return asked[count - 1]!
  }
  async function ask(question: string) {
    await page.getByPlaceholder('Ask about your notes...').fill(question)
    await page.keyboard.press('Enter')
  }
  return { ...world, page, ask, next }
}

test('an answer arrives piece by piece, and its chat is there the next time', async () => {
  const { page, ask, next, index } = await showPage()
  await ask('What comes first?')
  const first = await next(1)
  await page.getByText('Thinking').waitFor()
  await page.getByRole('navigation').getByText('What comes first?').waitFor()
  first.tell({ toolCall: { name: 'calendar.list_events', status: 'calling' } })
  await page.getByText('Looking up calendar...').waitFor()
  first.tell({ toolCall: { name: 'calendar.list_events', status: 'complete' } })
  first.tell({ deltaText: 'Beans <b>' })
  first.tell({ deltaText: 'and peas [S1]' })
  await page.getByText('Beans <b>and peas S1').waitFor()
  first.answer(answered('First:\n- **Beans** [S1]\n- peas'))
  await page.getByText('Drew on 1 note').waitFor()
  await page.getByRole('button', { name: 'S1 Plan "Beans first"' }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  // A failed answer can be asked for again, and is not stored.
  await ask('And then?')
  const second = await next(2)
  expect(second.history).toEqual(['What comes first?', 'First:\n- **Beans** [S1]\n- peas'])
  second.answer({ answer: '', sources: [], error: 'The line is busy.' })
  await page.getByText('The line is busy.').waitFor()
  await page.getByRole('button', { name: 'Try again' }).click()
  const third = await next(3)
  expect(third.question).toBe('And then?')
  third.answer(answered('Peas'))
  await page.getByText('Peas', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Regenerate' }).waitFor()
  const stored = index.getDb().prepare('SELECT content FROM ask_brain_messages ORDER BY id')
  expect(stored.pluck().all()).toEqual(['What comes first?', 'First:\n- **Beans** [S1]\n- peas', 'And then?', 'Peas'])

  await page.getByRole('button', { name: 'New chat' }).click()
  await page.getByText('Want to plan tomorrow').waitFor()
  await page.getByRole('button', { name: 'What comes first?' }).click()
  await page.getByText('Peas', { exact: true }).waitFor()
  await page.keyboard.type('Why peas?')
  expect(await page.getByPlaceholder('Ask about your notes...').inputValue()).toBe('Why peas?')

  // The settings have deleted all chats.
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('ai-reset')))
  await page.getByText('No chats yet').waitFor()
  await page.getByText('Want to plan tomorrow').waitFor()
})

test('a source that lies in another vault says in which one', async () => {
  const { page, ask, next } = await showPage()
  await ask('What did I write?')
  const asked = await next(1)
  asked.answer({ answer: 'Much', sources: [{ title: 'Diary', path: '/home/private/Diary.md', snippet: '' }] })
  await page.getByRole('button', { name: 'S1 Diary' }).click()
  await page.getByText('“Diary” is in the vault “private”').waitFor()
})

test('a question goes to the chosen folder, and a spent budget is explained', async () => {
  const { page, ask, next, index } = await showPage({
    spent_cents: 250,
    budget_cents: 300,
    pct: 83,
    by_feature: { ask_brain: { count: 1, cents: 42 } } as ManagedQuotaSnapshot['by_feature'],
  })
  await page.getByRole('button', { name: 'AI budget: 83% used this month' }).click()
  const budget = page.getByRole('dialog', { name: 'AI budget this month' })
  for (const text of ['$2.50 used', 'of $3.00 budget', '1 call', '42.0¢']) await budget.getByText(text).waitFor()
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'Entire vault' }).click()
  await page.getByRole('button', { name: 'Beds', exact: true }).click()
  await page.getByRole('button', { name: 'Garden/Beds' }).waitFor()
  await ask('What comes first?')
  const { scope, answer } = await next(1)
  expect(scope).toEqual({ mode: 'folder', folderPath: '/vault/Garden/Beds' })
  answer({ answer: '', sources: [], error: 'The allowance is used up.', blocked_reason: 'quota_exceeded' })
  const notice = page.getByRole('dialog', { name: 'Managed AI status' })
  await notice.getByText('Monthly limit reached').waitFor()
  await notice.getByRole('button', { name: 'Got it' }).click()
  await notice.waitFor({ state: 'detached' })
  await page.getByText('The allowance is used up.').waitFor()
  expect(index.getDb().prepare('SELECT folder_scope FROM ask_brain_chats').pluck().all()).toEqual([
    '/vault/Garden/Beds',
  ])
})
