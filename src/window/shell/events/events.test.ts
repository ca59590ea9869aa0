import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { settingsStore } from '#core/settings/index.ts'
import type { ShortcutId } from '#shared/settings/index.ts'
import { deepLinkHandler } from './deep-links.ts'
import { pressKeys } from './press-keys.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the first shortcut of a key wins, old keys last as long as the default, and prevented keys are spent', () => {
  const ran: string[] = []
  const known = ['presentNote', 'pinTab', 'dashboard', 'tasks', 'splitRight', 'splitDown', 'quickCapture', 'newNote']
  const actionOf = (id: ShortcutId) => {
    const name = id.slice('shortcuts.'.length)
    return known.includes(name) ? () => ran.push(name) : undefined
  }
  const press = (key: string, keys: object = {}) => {
    const preventDefault = vi.fn()
    const event = { key, ctrlKey: true, metaKey: false, shiftKey: true, altKey: false, preventDefault, ...keys }
    pressKeys(event as unknown as KeyboardEvent, actionOf)
    return preventDefault.mock.calls.length
  }
  const bind = (id: ShortcutId, binding: string) =>
    settingsStore.setState(({ settings }) => ({ settings: { ...settings, [id]: binding } }))
  expect([press('P'), press('H'), press('Y'), press('Q')]).toEqual([1, 1, 1, 0])
  // Outside this window quick capture has other keys.
  expect([press('N'), press('n', { shiftKey: false })]).toEqual([1, 1])
  bind('shortcuts.dashboard', 'mod+shift+x')
  bind('shortcuts.presentNote', 'mod+alt+p')
  expect([press('H'), press('X'), press('P'), press('P', { defaultPrevented: true })]).toEqual([0, 1, 1, 0])
  press('|', { code: 'Backslash' })
  press('\\', { code: 'Backslash', shiftKey: false })
  expect(ran).toEqual([
    'presentNote',
    'dashboard',
    'tasks',
    'quickCapture',
    'newNote',
    'dashboard',
    'pinTab',
    'splitDown',
    'splitRight',
  ])
})

test('a link confirms, resets a password or opens the account, and nothing else', () => {
  const done: string[] = []
  const note = (name: string) => (value?: string) => void done.push([name, value].filter(Boolean).join(' '))
  const actions = {
    completeConfirmation: note('confirm'),
    setPasswordResetToken: note('reset'),
    openAccountSettings: () => void done.push('settings'),
    fetchAccount: note('fetch'),
  }
  for (const data of [
    { type: 'confirm', sessionToken: 's' },
    { type: 'reset-password', token: 't' },
    { type: 'account' },
    { type: 'confirm' },
    { type: 'x' },
  ])
    deepLinkHandler.handle({ data, ...actions })
  expect(done).toEqual(['confirm s', 'reset t', 'settings', 'settings', 'fetch'])
})
