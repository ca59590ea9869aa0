import { expect, test } from 'vitest'
import { readWithoutCapsLock } from '../shortcut-key.ts'
import {
  currentBindings,
  findDuplicateBindings,
  formatShortcut,
  matchesShortcut,
  shortcutFromKeyEvent,
  toEditorKeyBinding,
  type KeyPress,
} from './shortcut-bindings.ts'
import { SHORTCUTS } from './shortcut-registry.ts'

/** "ctrl meta K": held modifiers, then the key as the event reports it. */
function press(text: string): KeyPress {
  const held = text.split(' ')
  const key = held.pop()!
  return {
    key,
    ctrlKey: held.includes('ctrl'),
    metaKey: held.includes('meta'),
    shiftKey: held.includes('shift'),
    altKey: held.includes('alt'),
  }
}

test.each([
  ['mod+s', 'meta s', 'mac', true],
  ['mod+s', 'meta ctrl s', 'mac', true],
  ['mod+s', 'ctrl s', 'mac', false],
  ['mod+s', 'ctrl s', 'pc', true],
  ['mod+s', 'alt s', 'pc', false],
  ['mod+s', 'ctrl shift S', 'pc', false],
  ['ctrl+shift+y', 'ctrl meta shift Y', 'mac', true],
  ['ctrl+shift+y', 'meta shift Y', 'mac', false],
  ['ctrl+shift+y', 'ctrl shift Y', 'pc', true],
  ['Mod+Shift+K', 'ctrl shift K', 'pc', true],
  ['mod+alt+right', 'ctrl alt ArrowRight', 'pc', true],
  ['mod+shift+enter', 'ctrl shift Enter', 'pc', true],
  ['esc', 'Escape', 'pc', true],
  ['k', 'k', 'pc', true],
  ['k', 'ctrl k', 'pc', false],
  ['', 'Unidentified', 'pc', false],
])('%s and the keys %s on %s: %s', (binding, keys, platform, matches) => {
  expect(matchesShortcut(press(keys), binding, platform === 'mac')).toBe(matches)
})

test.each([
  ['mod+p', { key: 'ح', code: 'KeyP', keyCode: 80 }],
  ['mod+shift+f', { key: ']', code: 'KeyF', keyCode: 70, shiftKey: true }],
  ['mod+,', { key: 'و', code: 'Comma', keyCode: 188 }],
  ['mod+z', { key: 'z', code: 'KeyY', keyCode: 90 }],
  ['mod+/', { key: '/', code: 'Digit7', keyCode: 55, shiftKey: true }],
  ['mod+ü', { key: 'ü', code: 'BracketLeft', keyCode: 186 }],
])('%s is pressed on any keyboard', (binding, keys) => {
  expect(matchesShortcut({ ...press('ctrl '), ...keys }, binding, false)).toBe(true)
})

test.each([
  ['shift Shift', 'pc', null],
  ['K', 'pc', null],
  ['ctrl shift K', 'pc', 'mod+shift+k'],
  ['meta ctrl k', 'mac', 'mod+ctrl+k'],
  ['ctrl k', 'mac', 'ctrl+k'],
  ['ctrl shift +', 'pc', null],
])('the keys %s on %s record %s', (keys, platform, binding) => {
  expect(shortcutFromKeyEvent(press(keys), platform === 'mac')).toBe(binding)
})

test.each([
  ['mod+shift+enter', '⌘⇧↩', 'Ctrl+Shift+Enter', 'Mod-Shift-Enter'],
  ['alt+up', '⌥↑', 'Alt+Up', 'Alt-ArrowUp'],
  ['mod+pagedown', '⌘Pagedown', 'Ctrl+Pagedown', 'Mod-PageDown'],
  ['mod+shift+k', '⌘⇧K', 'Ctrl+Shift+K', 'Mod-Shift-K'],
  ['', '', '', ''],
])('%s is shown as %s and %s, in the editor as %s', (binding, mac, elsewhere, editor) => {
  expect([formatShortcut(binding, true), formatShortcut(binding, false), toEditorKeyBinding(binding)]).toEqual([
    mac,
    elsewhere,
    editor,
  ])
})

test('duplicates are found without regard to case, and the defaults have only the known one', () => {
  expect(findDuplicateBindings({ a: 'Mod+K', b: 'mod+j', c: 'mod+k' })).toEqual(new Map([['mod+k', ['a', 'c']]]))
  const defaults = Object.fromEntries(SHORTCUTS.map((shortcut) => [shortcut.id, shortcut.defaultBinding]))
  expect(findDuplicateBindings(defaults)).toEqual(
    new Map([['mod+shift+p', ['shortcuts.presentNote', 'shortcuts.pinTab']]]),
  )
})

test('a legacy binding counts until the user chooses another one', () => {
  const dashboard = SHORTCUTS.find((shortcut) => shortcut.id === 'shortcuts.dashboard')!
  expect(currentBindings(dashboard, {})).toEqual(['mod+j', 'mod+shift+h'])
  expect(currentBindings(dashboard, { 'shortcuts.dashboard': 'mod+g' })).toEqual(['mod+g'])
})

test('with Caps Lock, letters of commands are read as without it', () => {
  const read = (key: string, pressed: object) => {
    const event = { key, ctrlKey: true, metaKey: false, shiftKey: false, ...pressed }
    const getModifierState = (name: string) => name === 'CapsLock'
    const press = { ...event, getModifierState }
    readWithoutCapsLock(press)
    return press.key
  }
  expect([read('k', { shiftKey: true }), read('K', {}), read('K', { ctrlKey: false })]).toEqual(['K', 'k', 'K'])
})
