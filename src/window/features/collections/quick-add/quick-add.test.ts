import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  collectionsController,
  type CollectionDefinition,
  type CollectionEntry,
  type CollectionLookupAnswer,
} from '#core/collections/index.ts'
import { createQuickAdd } from './quick-add.ts'

const status = {
  key: 'status',
  label: 'Status',
  type: 'choice',
  options: ['To watch', 'Watched'],
  quick: true,
} as const
const movies = { name: 'Movies', provider: 'wikipedia-film', fields: [status] } as unknown as CollectionDefinition
const film = (name: string) => ({ id: name, name, subtitle: '', coverUrl: 'https://a.b/c.jpg', values: { year: 2021 } })

const added: string[] = []
const callbacks = { onAdded: (name: string) => void added.push(name), onError: vi.fn<(error: unknown) => void>() }
let answers: ((answer: CollectionLookupAnswer) => void)[]

beforeEach(() => {
  vi.useFakeTimers()
  added.length = 0
  answers = []
  vi.spyOn(collectionsController, 'lookup').mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
  vi.spyOn(collectionsController, 'loadEntries').mockResolvedValue([])
  vi.spyOn(collectionsController, 'addEntry').mockResolvedValue({ status: 'added', path: '/v/a.md' })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

async function answer(at: number, result: CollectionLookupAnswer) {
  answers[at]!(result)
  await vi.advanceTimersByTimeAsync(0)
}

test('Enter during a search adds the best match when it arrives, and only answers to the last text count', async () => {
  const dialog = createQuickAdd(movies, callbacks)
  const { setText, enter, choose } = dialog.getState()
  setText('d')
  await vi.advanceTimersByTimeAsync(300)
  setText('dune')
  enter()
  choose('status', 'Watched')
  await vi.advanceTimersByTimeAsync(300)
  await answer(0, { results: [film('Dracula')] })
  expect(added).toEqual([])
  await answer(1, { results: [film('Dune'), film('Dune Drifter')] })
  expect(added).toEqual(['Dune'])
  expect(collectionsController.addEntry).toHaveBeenCalledExactlyOnceWith(
    movies,
    { name: 'Dune', cover: null, values: { status: 'Watched' } },
    { coverUrl: 'https://a.b/c.jpg', source: 'search', existing: [] },
  )
})

test('without a match or a catalogue the name alone is added', async () => {
  const dialog = createQuickAdd(movies, callbacks)
  dialog.getState().setText(' My film ')
  await vi.advanceTimersByTimeAsync(300)
  await answer(0, { results: [], error: 'Search is unavailable right now' })
  expect(dialog.getState().error).toBe('Search is unavailable right now')
  dialog.getState().enter()
  const custom = createQuickAdd({ ...movies, provider: null }, callbacks)
  custom.getState().setText('Own')
  custom.getState().enter()
  await vi.advanceTimersByTimeAsync(300)
  expect([added, answers.length]).toEqual([['My film', 'Own'], 1])
})

test('the marked row stops at both ends, and a closed dialog adds nothing', async () => {
  const dialog = createQuickAdd(movies, callbacks)
  const { setText, move, close } = dialog.getState()
  setText('du')
  await vi.advanceTimersByTimeAsync(300)
  await answer(0, { results: [film('Dune')] })
  for (const step of [-1, 1, 1, 1] as const) move(step)
  expect(dialog.getState().active).toBe(1)
  setText('dun')
  await vi.advanceTimersByTimeAsync(300)
  void close()
  await answer(1, { results: [film('Dune')] })
  expect(added).toEqual([])
})

test('a title that Enter has added counts, although the dialog closes before a match is found', async () => {
  const { setText, enter, close } = createQuickAdd(movies, callbacks).getState()
  setText('My film')
  enter()
  await close()
  await vi.advanceTimersByTimeAsync(300)
  expect([added, answers.length]).toEqual([['My film'], 0])
})

test('what is there already is shown until the text changes', async () => {
  const entry = { name: 'Dune' } as CollectionEntry
  vi.mocked(collectionsController.addEntry).mockResolvedValueOnce({ status: 'duplicate', entry })
  const dialog = createQuickAdd(movies, callbacks)
  dialog.getState().setText('Dune')
  await dialog.getState().add(null)
  expect([dialog.getState().duplicate, dialog.getState().isAdding, added]).toEqual([entry, false, []])
  dialog.getState().setText('Dune 2')
  expect(dialog.getState().duplicate).toBeNull()
})
