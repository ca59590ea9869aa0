import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { createTagsController, type TagsState } from './tags-controller.ts'

/** Answers the lookups of a tag's notes only when the test says so. */
function tagSearch() {
  const waiting: { tag: string; answer(rows: object[]): void }[] = []
  const state: Partial<TagsState> & Pick<TagsState, 'vaultPath' | 'activeTag' | 'tagNotePaths'> = {
    vaultPath: '/v',
    activeTag: null,
    tagNotePaths: [],
  }
  let reloads = 0
  const db = {
    query: (_sql: string, params?: string[]) =>
      new Promise((resolve) => {
        if (params) waiting.push({ tag: params[0]!, answer: resolve })
        else resolve((reloads++, []))
      }),
  } as unknown as RuntimeDatabase
  const controller = createTagsController({
    db,
    store: { getState: () => state, setState: (changed) => void Object.assign(state, changed) },
    setSidebarCollapsed: () => {},
  })
  return { controller, state, waiting, reloads: () => reloads }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('only the notes of the tag chosen last are shown', async () => {
  const { controller, state, waiting } = tagSearch()
  const lookups = [controller.setActiveTag('one'), controller.setActiveTag('two')]
  for (const { tag, answer } of waiting.toReversed()) answer([{ path: tag }])
  await Promise.all(lookups)
  expect(state).toMatchObject({ activeTag: 'two', currentView: 'files', tagNotePaths: ['two'] })
  const late = controller.setActiveTag('three')
  await controller.setActiveTag(null)
  for (const { answer } of waiting) answer([{ path: 'late' }])
  await late
  expect([state.activeTag, state.tagNotePaths]).toEqual([null, []])
})

test.each(['loadTags', 'loadAllAutoTags'] as const)(
  'what %s has counted for a vault that was left meanwhile is not shown',
  async (load) => {
    let answer = (_rows: object[]) => {}
    const state: Pick<TagsState, 'vaultPath' | 'activeTag' | 'tagNotePaths'> = {
      vaultPath: '/v',
      activeTag: null,
      tagNotePaths: [],
    }
    const shown: object[] = []
    const controller = createTagsController({
      db: { query: () => new Promise((counted) => (answer = counted)) } as unknown as RuntimeDatabase,
      store: { getState: () => state, setState: (changed) => void shown.push(changed) },
      setSidebarCollapsed: () => {},
    })
    for (const next of ['/v', '/next']) {
      const loading = controller[load]()
      state.vaultPath = next
      answer([{ name: 'heron' }])
      await loading
    }
    expect(shown).toHaveLength(1)
  },
)

test('tags are counted anew at most every two seconds', async () => {
  const { controller, reloads } = tagSearch()
  controller.refreshSoon()
  await vi.advanceTimersByTimeAsync(0)
  expect(reloads()).toBe(2)
  for (let times = 0; times < 3; times++) {
    controller.refreshSoon()
    await vi.advanceTimersByTimeAsync(300)
  }
  await vi.advanceTimersByTimeAsync(1000)
  expect(reloads()).toBe(2)
  await vi.advanceTimersByTimeAsync(5000)
  expect(reloads()).toBe(4)
})

test('the suggestions of the open note follow it as it is written', async () => {
  const { controller, state, waiting } = tagSearch()
  const load = controller.loadAutoTagsForNote('a.md')
  waiting.pop()!.answer([{ tag: 'gard' }])
  await load
  controller.refreshSoon()
  await vi.advanceTimersByTimeAsync(0)
  waiting.pop()!.answer([{ tag: 'garden' }])
  await vi.advanceTimersByTimeAsync(0)
  expect(state.autoTags).toEqual([{ tag: 'garden' }])
})
