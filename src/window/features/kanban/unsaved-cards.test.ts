import { afterEach, expect, test, vi } from 'vitest'
import { appStore } from '#core/workspace/index.ts'
import { loadNewCards, newCards, sendNewCard } from './unsaved-cards.ts'

afterEach(() => void vi.unstubAllGlobals())

test('a card that could not be added stays with its board, and not with the next one of this name', async () => {
  let kept = ''
  const keepUnsavedText = async (_path: string, text: string) => void (kept = text)
  vi.stubGlobal('addEventListener', () => {})
  vi.stubGlobal('window', { appBridge: { findUnsavedText: async () => null, keepUnsavedText } })
  appStore.setState({ vaultPath: '/v' })
  await loadNewCards()
  newCards.setState({ '0 /v/_kanban/Plan.md': 'Oars', '1 /v/_kanban/Planets.md': 'Moon' })
  let answer = (_isAdded: boolean) => {}
  const sending = sendNewCard('0 /v/_kanban/Plan.md', () => new Promise((resolve) => (answer = resolve)))
  newCards.setState({ '0 /v/_kanban/Plan.md': 'Ropes' })
  appStore.getState().renameOpenNotes([
    { from: '/v/_kanban/Plan.md', to: '/v/_kanban/Voyage.md' },
    { from: '/v/_kanban', to: '/v/Projects' },
  ])
  answer(false)
  await sending
  const expected = { '0 /v/Projects/Voyage.md': 'Oars\nRopes', '1 /v/Projects/Planets.md': 'Moon' }
  expect(newCards.getState()).toEqual(expected)
  await vi.waitFor(() => expect(JSON.parse(kept)).toEqual(expected), 5000)
})
