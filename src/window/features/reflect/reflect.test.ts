import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DailyNoteEntry } from '#core/daily-notes/index.ts'
import { addDaysToDate } from '#shared/paths/index.ts'
import { createReflectionDraft } from './reflection-draft.ts'
import { reflectionExcerpt, weekOfMoods } from './reflect-figures.ts'
import { reflectionPromptOfDay } from './reflection-prompts.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

async function openDraft(answers: boolean[] = []) {
  const note = { text: 'Before', readingTime: 0, isUnreadable: false }
  const saves: string[] = []
  const reported: number[] = []
  const draft = createReflectionDraft({
    async load() {
      const { text, readingTime, isUnreadable } = note
      if (isUnreadable) throw new Error('locked')
      if (readingTime) await new Promise((resolve) => setTimeout(resolve, readingTime))
      return text
    },
    async save(text) {
      await new Promise((resolve) => setTimeout(resolve, 100))
      saves.push(text)
      const isSaved = answers.shift() ?? true
      if (isSaved) note.text = text
      return isSaved
    },
    onFirstSave: (length) => void reported.push(length),
  })
  await draft.load()
  const status = () => draft.store.getState().status
  return { draft, note, saves, reported, status }
}

test('an answer is saved after a pause, and the state tells of it', async () => {
  const { draft, saves, reported, status } = await openDraft()
  draft.change('One')
  await vi.advanceTimersByTimeAsync(500)
  draft.change('One two ')
  expect([status(), saves]).toEqual(['dirty', []])
  await vi.advanceTimersByTimeAsync(650)
  expect(status()).toBe('saving')
  await vi.advanceTimersByTimeAsync(100)
  expect([status(), saves, reported]).toEqual(['saved', ['One two '], [7]])
  await vi.advanceTimersByTimeAsync(1500)
  expect(status()).toBe('idle')
})

test('the newest text is written last, and one that could not be saved is kept', async () => {
  const { draft, note, saves, status } = await openDraft([false])
  draft.change('First')
  await vi.advanceTimersByTimeAsync(610)
  draft.change('Second')
  const flushed = draft.flush()
  await vi.advanceTimersByTimeAsync(300)
  expect([await flushed, saves, note.text]).toEqual([true, ['First', 'Second'], 'Second'])

  const failing = await openDraft([false])
  failing.draft.change('Lost?')
  await vi.advanceTimersByTimeAsync(800)
  expect([failing.status(), failing.draft.store.getState().text]).toEqual(['failed', 'Lost?'])
  expect(status()).toBe('idle')
})

test('a change from elsewhere appears, unless something is being typed', async () => {
  const { draft, note } = await openDraft()
  note.text = 'From the phone'
  await draft.load()
  expect(draft.store.getState().text).toBe('From the phone')
  draft.change('My own')
  note.text = 'Another one'
  await draft.load()
  expect(draft.store.getState().text).toBe('My own')
})

test('a note that can’t be read locks the answer until it can, but keeps what is being typed', async () => {
  const { draft, note } = await openDraft()
  const state = () => draft.store.getState()
  note.isUnreadable = true
  await draft.load()
  expect([state().isLoaded, state().isUnreadable]).toEqual([false, true])
  Object.assign(note, { isUnreadable: false, text: 'From the phone' })
  await draft.load()
  expect(state()).toMatchObject({ isLoaded: true, isUnreadable: false, text: 'From the phone' })
  draft.change('My own')
  note.isUnreadable = true
  await draft.load()
  expect(state()).toMatchObject({ isLoaded: true, text: 'My own' })
})

test('a load never brings back what a save replaces, and a word taken back during a save is gone', async () => {
  const { draft, note } = await openDraft()
  const text = () => draft.store.getState().text
  note.readingTime = 200
  draft.change('One two')
  void draft.flush()
  // The mood of the day was written to the same note.
  void draft.load()
  await vi.advanceTimersByTimeAsync(250)
  expect(text()).toBe('One two')
  await vi.advanceTimersByTimeAsync(1000)
  draft.change('One two three')
  void draft.flush()
  draft.change('One two')
  await vi.advanceTimersByTimeAsync(1000)
  expect([text(), note.text]).toEqual(['One two', 'One two'])
})

test('the week of moods is compared with the one before', () => {
  const today = '2026-03-04'
  const entries = (moods: Record<number, number>) =>
    Object.entries(moods).map(([ago, mood]) => ({ date: addDaysToDate(today, -Number(ago)), mood }) as DailyNoteEntry)
  expect(weekOfMoods(entries({ 7: 5 }), today)).toBeNull()
  expect(weekOfMoods(entries({ 0: 2, 6: 3 }), today)).toEqual({
    average: 2.5,
    change: 0,
    count: 2,
    level: 3,
    label: 'okay',
  })
  expect(weekOfMoods(entries({ 0: 4, 7: 2, 13: 3, 14: 5 }), today)!.change).toBe(1.5)
})

test('each day has its prompt, and long reflections are cut', () => {
  const days = Array.from({ length: 15 }, (_, at) => addDaysToDate('2026-03-20', at))
  expect(new Set(days.map(reflectionPromptOfDay)).size).toBe(15)
  expect(reflectionPromptOfDay('2026-01-01')).toBe(reflectionPromptOfDay('2026-01-16'))
  expect(reflectionExcerpt(` a\n b ${'c'.repeat(200)}`)).toBe(`a b ${'c'.repeat(176)}…`)
})
