import { expect, test, vi } from 'vitest'
import { Text } from '@codemirror/state'
import { editorBench, type Part } from '#tests/editor-bench/index.ts'
import { findTimelineBlocks, withItemDates } from './timeline-blocks.ts'
import { barOf, pullBar, rangeLabel, timelineDateRange } from './timeline-dates.ts'

const editor: Part[] = [
  ['extensions/setup/base-setup.ts', 'baseEditorSetup', { useTabs: true, tabSize: 4 }],
  ['extensions/live-preview/live-preview-extensions.ts', 'livePreviewExtensions'],
  ['extensions/timeline/index.ts', 'timelineExtension'],
]
const bench = editorBench()

const plan = `:::timeline
// done by spring

Design | 2024-03-01 | 2024-03-05 | purple
nobody knows | when
  Build | 2024-03-06
:::`

const blocksOf = (text: string) => findTimelineBlocks(Text.of(text.split('\n')))

test('items come with their dates, colours and lines', () => {
  const [block] = blocksOf(plan)
  const range = timelineDateRange(block!.items)
  expect([
    block!.items.map(({ description, color, lineIndex }) => [description, color, lineIndex]),
    rangeLabel(range.min, range.max),
    range.days,
  ]).toEqual([
    [
      ['Design', '#a855f7', 2],
      ['Build', '#3b82f6', 4],
    ],
    'Feb 29 - Mar 7',
    8,
  ])
  expect(block!.items.map((item) => barOf(item, range))).toEqual([
    { left: 12.5, width: 62.5 },
    { left: 75, width: 12.5 },
  ])
})

test.each([
  [':::Timeline  \n:::\na\n:::timeline\nb', [[1, 0]]],
  ['```\n:::timeline\n:::timeline\nA | 2024-01-09 | 2024-01-01 | nocolor\n:::', [[2, 1]]],
  [':::timeline x\n:::', []],
])('blocks of %j', (text, blocks) =>
  expect(blocksOf(text).map(({ lineNumber, items }) => [lineNumber, items.length])).toEqual(blocks),
)

test('a bar stays in the chart and can always be taken hold of', () => {
  const bar = { left: 20, width: 30 }
  expect([
    pullBar(bar, 'left', -50),
    pullBar(bar, 'left', 90),
    pullBar(bar, 'right', -90),
    pullBar(bar, 'right', 90),
  ]).toEqual([
    { left: 0, width: 50 },
    { left: 47, width: 3 },
    { left: 20, width: 3 },
    { left: 20, width: 80 },
  ])
})

test.each([
  ['  A |2024-3-1 | Mar 4, 2024 | red | with Bo |', '  A |2024-3-1 | 2024-03-05 | red | with Bo |'],
  ['A | 2024-02-01 | 2024-03-05 | | note', 'A | 2024-03-01 | 2024-03-05 | | note'],
  ['A | 2024-03-01 || blue', 'A | 2024-03-01 | 2024-03-05 | blue'],
  ['A | 2024-03-01', 'A | 2024-03-01 | 2024-03-05'],
])('new dates leave the rest of %j', (line, dated) =>
  expect(withItemDates(line, new Date(2024, 2, 1), new Date(2024, 2, 5))).toBe(dated),
)

test('the hour that autumn adds is no other day', () => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  const [block] = blocksOf(':::timeline\nA | 2024-10-25 | 2024-10-28\n:::')
  expect(timelineDateRange(block!.items).days).toBe(6)
  vi.unstubAllEnvs()
})

test('pulling an end writes the new date, which can be undone', async () => {
  await bench.open(`a|\n${plan}`, editor)
  const { page } = bench
  const handle = page.locator('.cm-timeline-handle-right').first()
  const row = (await page.locator('.cm-timeline-row').first().boundingBox())!
  const { x, y } = (await handle.boundingBox())!
  await page.mouse.move(x + 4, y + 5)
  await page.mouse.down()
  await page.mouse.move(x + 4 + row.width / 8, y + 5, { steps: 3 })
  expect(await page.locator('.cm-timeline-date-preview').innerText()).toBe('Mar 1 - Mar 6\n6 days')
  await page.mouse.up()
  const written = () => bench.run((view) => view.state.doc.toString())
  expect(await written()).toContain('\nDesign | 2024-03-01 | 2024-03-06 | purple\n')
  expect(await page.locator('.cm-timeline-date-preview').count()).toBe(0)
  await page.locator('.cm-line').first().click()
  await page.keyboard.press('Control+z')
  expect(await written()).toBe(`a\n${plan}`)
})

test('zooming and editing', async () => {
  await bench.open(`a|\n${plan}\nend`, editor)
  const { page } = bench
  const press = (name: string | RegExp) => page.getByRole('button', { name }).click()
  const markers = () => page.locator('.cm-timeline-date-marker').count()
  expect([await markers(), await page.getByTitle('Zoom out').isDisabled()]).toEqual([8, true])
  await page.getByTitle('Zoom in').click()
  await expect.poll(() => page.locator('.cm-timeline-zoom-label').innerText()).toBe('Week')
  await page.getByTitle('Edit timeline').click()
  await expect.poll(() => page.locator('.cm-line').count()).toBe(9)
  await press('Done editing')
  expect(await bench.run((view) => view.hasFocus)).toBe(true)
  await expect.poll(() => page.locator('.cm-timeline-zoom-label').innerText()).toBe('Week')
})

test('a timeline appears as soon as it is closed', async () => {
  await bench.open(':::timeline\n::|', editor)
  await bench.page.keyboard.type(':')
  await expect.poll(() => bench.page.locator('.cm-timeline-empty-text').innerText()).toBe('No timeline items')
})
