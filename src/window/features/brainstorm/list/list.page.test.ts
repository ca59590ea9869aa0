import { expect, test } from 'vitest'
import { brainstormBoardFile } from '#core/brainstorm/index.ts'
import type { BrainstormBoard } from '#shared/brainstorm/index.ts'
import { accessibilityFaults } from '#tests/accessibility.ts'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()
const boardOf = (...texts: string[]) =>
  JSON.stringify(brainstormBoardFile.createEmpty(texts.map((text) => ({ type: 'text', text }))))

const show = (notes: Record<string, string>) =>
  bench.show('features/brainstorm/list/lens.fixture.tsx', {
    notes,
    props: { paths: Object.keys(notes).map((path) => `/vault/${path}`) },
  })

test('boards are listed around the home board, and captures are added to it', async () => {
  const home = 'Brainstorms/Mind.brain'
  const others = ['one', 'two', 'three', 'four', 'five', 'six', 'seven'].map((name) => `Plans/${name}.brain`)
  const { files } = await show({
    'Inbox/Lamp.md': 'a lamp',
    [home]: boardOf('a', 'b'),
    'Plans/one (Sync Conflict 2).brain': boardOf('c'),
    ...Object.fromEntries(others.map((path) => [path, boardOf('d')])),
  })
  const { page } = bench
  const boardsIn = (name: string) =>
    page.getByRole('region', { name }).getByRole('button').locator('b').allTextContents()
  await page.getByText('Mind is your home board.').waitFor()
  expect(await boardsIn('Recent boards')).toEqual(['one', 'two', 'three', 'four', 'five', 'six'])
  expect(await boardsIn('Recovered boards')).toEqual(['one (Sync Conflict 2)'])
  await page.getByText('1 cards / 0 connections').first().waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  await page.getByRole('button', { name: 'Add captures to Mind' }).click()
  await page
    .getByRole('status')
    .filter({ hasText: `/vault/${home}` })
    .waitFor()
  // Once more: the board has them already.
  await page.getByRole('button', { name: 'Add captures to Mind' }).click()
  await page.getByRole('button', { name: 'Add captures to Mind', disabled: false }).waitFor()
  const { nodes } = JSON.parse(files.get(`/vault/${home}`)!) as BrainstormBoard
  expect(nodes.map(({ text, title }) => text ?? title)).toEqual(['a', 'b', 'Lamp'])
})

test('the first board is created, and a failure is told', async () => {
  const { files, bridge } = await show({ 'Plan.md': '' })
  const { page } = bench
  const disabled = page.getByRole('button', { disabled: true })
  await page.getByRole('button', { name: 'Create Mind' }).waitFor()
  expect(await disabled.allTextContents()).toEqual(['From Inbox'])

  const { writeNoteText } = bridge
  bridge.writeNoteText = () => Promise.reject(new Error('disk full'))
  await page.getByRole('button', { name: 'From recent notes' }).click()
  await page.getByText('Failed to write Brainstorm board').waitFor()
  bridge.writeNoteText = writeNoteText
  await page.getByRole('button', { name: 'From recent notes' }).click()
  await page.getByRole('status').filter({ hasText: '/vault/Brainstorms/Recent notes board.brain' }).waitFor()
  expect(files.get('/vault/Brainstorms/Recent notes board.brain')).toContain('"vaultPath": "/Plan.md"')
})
