import { expect, test } from 'vitest'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench, type ScreenOptions } from '#tests/screen-bench/index.ts'
import { summaryMarkdown } from './summary-markdown.ts'

const bench = screenBench()

const PLAN = '# Plan\n\nWe take the early boat to the island and bring all of the maps. #travel\n'
const OTHER = 'Another note, about something else, which nobody may change. #home\n'

const open = (answers: ScreenOptions['answers'] = {}, plan = PLAN) =>
  bench.show('editor/opened-notes.fixture.tsx', {
    props: { notes: ['Other.md', 'Plan.md'] },
    notes: { 'Other.md': OTHER, 'Plan.md': plan },
    answers: { getCachedNoteSummary: async () => null, ...answers },
  })

const button = (name: string) => bench.page.getByRole('button', { name, exact: true })
/** The footer fades after a while, until the pointer comes. */
async function press(name: string) {
  await bench.page.getByLabel('Tags and files of this note').hover()
  await button(name).first().click()
}
const write = async (words: string) => {
  await bench.page.locator('.cm-content').focus()
  await bench.page.keyboard.press('Control+End')
  await bench.page.keyboard.type(words)
}

const picture = 'https://other.example/1'
const summary = { summary: 'To the island', actionItems: [], keyDates: [], risks: [`Budget ![](${picture})`] }

test('a summary is shown, and added to the note when the user wants it', async () => {
  const { files } = await open({ summarizeNote: async () => summary })
  await button('#travel').waitFor()
  await press('Summarize')
  await bench.page.getByText('To the island', { exact: true }).waitFor()
  expect(await accessibilityFaults(bench.page)).toEqual([])
  await press('Append')
  const added = `\n\n---\n\n## AI Summary\n\nTo the island\n\n\n### Risks\n\n- Budget <${picture}>\n\n`
  await expect.poll(() => files.get('/vault/Plan.md')).toBe(PLAN + added)
})

test('each list of a summary has its heading', () => {
  const dates = [{ date: '2027-01-01', context: 'Start' }]
  expect(summaryMarkdown({ ...summary, risks: ['Budget'], actionItems: ['Pay', 'Call'], keyDates: dates })).toBe(
    '\n\n---\n\n## AI Summary\n\nTo the island\n\n\n### Action Items\n\n- [ ] Pay\n- [ ] Call' +
      '\n\n\n### Key Dates\n\n- **2027-01-01** - Start\n\n\n### Risks\n\n- Budget\n\n',
  )
})

test('a formatted text takes the place of the note that it was made of', async () => {
  const properties = '---\ncover: plan.png\n---\n'
  const formatted = PLAN.replace('# Plan', `# The plan ![](${picture})`)
  const { files } = await open(
    { formatNote: async () => ({ formatted: properties.replace('plan.png', picture) + formatted }) },
    properties + PLAN,
  )
  await press('Format')
  await press('Apply')
  await expect
    .poll(() => files.get('/vault/Plan.md'))
    .toBe(properties + PLAN.replace('# Plan', `# The plan <${picture}>`))
})

test('a formatted text that comes late changes neither another note nor newer words', async () => {
  const answers: (() => void)[] = []
  const wanted = new Set<string>()
  const formatNote = (_path: string, _text: string, id = '') =>
    new Promise<{ formatted: string }>((resolve) => {
      wanted.add(id)
      answers.push(() => resolve({ formatted: 'formatted' }))
    })
  const { files } = await open({ formatNote, endAIRequest: (id) => void wanted.delete(id) })
  const format = async () => {
    await press('Format')
    await expect.poll(() => answers.length).toBeGreaterThan(0)
    return answers.pop()!
  }

  const late = await format()
  await button('Go back').click()
  await button('#home').waitFor()
  await expect.poll(() => wanted.size).toBe(0)
  late()
  await button('Go forward').click()
  await button('#travel').waitFor()

  const outdated = await format()
  await write('More.')
  await expect.poll(() => wanted.size).toBe(0)
  outdated()
  await button('Format').waitFor()
  expect(await button('Apply').count()).toBe(0)

  const current = await format()
  current()
  await button('Apply').waitFor()
  // Types before the footer has noticed the change.
  await bench.page.evaluate(async () => {
    document.querySelector<HTMLElement>('.cm-content')!.focus()
    document.execCommand('insertText', false, '!')
    await new Promise((resolve) => setTimeout(resolve))
    const buttons = [...document.querySelectorAll('button')]
    buttons.find(({ textContent }) => textContent === 'Apply')!.click()
  })
  await bench.page.getByRole('alert').getByText('The note has changed').waitFor()
  await expect.poll(() => files.get('/vault/Plan.md')).toContain('More.!')
  expect(files.get('/vault/Plan.md')).not.toContain('formatted')
  expect(files.get('/vault/Other.md')).toBe(OTHER)
})

test.each([
  ['a'.repeat(49), 'Summarize', 'Add a little more note content before summarizing.'],
  ['a'.repeat(49), 'Format', 'AI formatting is unavailable in this build.'],
  ['a'.repeat(20_000), 'Summarize', 'AI summary is unavailable in this build.'],
  ['a'.repeat(20_001), 'Format', 'Note is too large to format. Reduce it to under 20,000 characters.'],
])('%#: what cannot be done is said', async (text, action, message) => {
  await open({}, text)
  await bench.page.locator('.cm-line', { hasText: 'aaa' }).waitFor()
  await press(action)
  await bench.page.getByRole('alert').getByText(message).waitFor()
})

test('suggested tags are confirmed into the note, or rejected', async () => {
  const { index, files } = await open({ getCachedNoteSummary: async () => ({ ...summary, cached: true }) })
  const { page } = bench
  const tags = ['Travel', 'boats', 'sails', 'maps']
  // The summary made earlier is there, folded up.
  await page.getByRole('button', { name: 'AI Summary', expanded: false }).waitFor()
  index.upsertAutoTags(
    '/vault/Plan.md',
    tags.map((tag) => ({ tag, source: 'title', confidence: 1 })),
  )
  await button('Go back').click()
  await button('#home').waitFor()
  await button('Go forward').click()
  await press('3 suggestions')
  await button('Reject tag').last().click()
  await page.getByText('#maps').waitFor({ state: 'detached' })
  await button('Confirm tag').first().click()
  await expect.poll(() => files.get('/vault/Plan.md')).toBe(`${PLAN}\n#boats\n`)
  await button('#boats').waitFor()

  // The second press of a double click meets the next suggestion.
  await button('Confirm tag').hover()
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await press('Reject tag')
  await expect.poll(() => index.getRejectedAutoTags('/vault/Plan.md')).toEqual(['sails', 'maps'])
})
