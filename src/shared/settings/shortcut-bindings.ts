import { shortcutKeyOf, type PressedKey } from '../shortcut-key.ts'
import type { ShortcutDefinition } from './shortcut-registry.ts'

interface ParsedShortcut {
  /** Command on macOS, Control elsewhere. */
  mod: boolean
  ctrl: boolean
  shift: boolean
  alt: boolean
  key: string
}

/** What a binding is compared with: a keyboard event fits. */
export interface KeyPress extends PressedKey {
  metaKey: boolean
  ctrlKey: boolean
  shiftKey: boolean
  altKey: boolean
}

/** How a part of a binding is shown on macOS and elsewhere, and what the editor calls it. */
const PART_NAMES: Record<string, [mac: string, elsewhere: string, editor: string]> = {
  mod: ['⌘', 'Ctrl', 'Mod'],
  ctrl: ['⌃', 'Ctrl', 'Ctrl'],
  shift: ['⇧', 'Shift', 'Shift'],
  alt: ['⌥', 'Alt', 'Alt'],
  enter: ['↩', 'Enter', 'Enter'],
  space: ['Space', 'Space', 'Space'],
  ' ': ['Space', 'Space', 'Space'],
  tab: ['⇥', 'Tab', 'Tab'],
  escape: ['Esc', 'Esc', 'Escape'],
  esc: ['Esc', 'Esc', 'Escape'],
  backspace: ['⌫', 'Backspace', 'Backspace'],
  up: ['↑', 'Up', 'ArrowUp'],
  arrowup: ['↑', 'Up', 'ArrowUp'],
  down: ['↓', 'Down', 'ArrowDown'],
  arrowdown: ['↓', 'Down', 'ArrowDown'],
  left: ['←', 'Left', 'ArrowLeft'],
  arrowleft: ['←', 'Left', 'ArrowLeft'],
  right: ['→', 'Right', 'ArrowRight'],
  arrowright: ['→', 'Right', 'ArrowRight'],
}

/** Names that only the editor spells differently. */
const EDITOR_KEY_NAMES: Record<string, string> = {
  cmd: 'Cmd',
  meta: 'Cmd',
  del: 'Delete',
  pageup: 'PageUp',
  pagedown: 'PageDown',
}

/** Short names of a binding, as key events report them. */
const EVENT_KEYS: Record<string, string> = {
  up: 'arrowup',
  down: 'arrowdown',
  left: 'arrowleft',
  right: 'arrowright',
  esc: 'escape',
  space: ' ',
}

const capitalized = (part: string): string => part.charAt(0).toUpperCase() + part.slice(1)

function parseShortcut(binding: string): ParsedShortcut {
  const parsed: ParsedShortcut = { mod: false, ctrl: false, shift: false, alt: false, key: '' }
  for (const part of binding.toLowerCase().split('+')) {
    if (part === 'mod' || part === 'ctrl' || part === 'shift' || part === 'alt') parsed[part] = true
    else parsed.key = part
  }
  return parsed
}

/** Whether Shift may only be held to type the key's sign: German keyboards have "/" above the 7. */
const isShiftedSign = ({ key, shiftKey }: KeyPress): boolean => shiftKey && /^[^\p{L}\s]$/u.test(key)

export function matchesShortcut(press: KeyPress, binding: string, mac: boolean): boolean {
  const { mod, ctrl, shift, alt, key } = parseShortcut(binding)
  const modPressed = mac ? press.metaKey : press.ctrlKey
  if (mod && !modPressed) return false
  if (!mod && !ctrl && modPressed) return false
  if (ctrl && !press.ctrlKey) return false
  if (alt !== press.altKey) return false
  if (shift !== press.shiftKey && !isShiftedSign(press)) return false
  return key !== '' && shortcutKeyOf(press) === (EVENT_KEYS[key] ?? key)
}

/** The bindings that trigger a shortcut now, the user's own first. */
export function currentBindings(shortcut: ShortcutDefinition, settings: Readonly<Record<string, unknown>>): string[] {
  const own = settings[shortcut.id]
  const binding = typeof own === 'string' ? own : shortcut.defaultBinding
  return binding === shortcut.defaultBinding ? [binding, ...(shortcut.legacyBindings ?? [])] : [binding]
}

/** Returns the binding for a key press, or null if it isn't a complete one. */
export function shortcutFromKeyEvent(press: KeyPress, mac: boolean): string | null {
  if (['Control', 'Shift', 'Alt', 'Meta'].includes(press.key)) return null
  // The plus sign separates the parts of a binding, so a binding with it as its key could never match.
  if (press.key === '+') return null
  const parts: string[] = []
  if (mac ? press.metaKey : press.ctrlKey) parts.push('mod')
  if (mac && press.ctrlKey) parts.push('ctrl')
  if (press.shiftKey) parts.push('shift')
  if (press.altKey) parts.push('alt')
  return parts.length ? [...parts, shortcutKeyOf(press)].join('+') : null
}

/** Bindings that two or more shortcuts share, with their ids in the record's order. */
export function findDuplicateBindings(bindings: Readonly<Record<string, string>>): Map<string, string[]> {
  const ids = new Map<string, string[]>()
  for (const [id, binding] of Object.entries(bindings)) {
    const same = binding.toLowerCase()
    const sharing = ids.get(same)
    if (sharing) sharing.push(id)
    else ids.set(same, [id])
  }
  for (const [binding, sharing] of ids) if (sharing.length < 2) ids.delete(binding)
  return ids
}

/** The binding as the user reads it: "⌘⇧K" on macOS, "Ctrl+Shift+K" elsewhere. */
export function formatShortcut(binding: string | null | undefined, mac: boolean): string {
  if (!binding) return ''
  const parts = binding.toLowerCase().split('+')
  return parts.map((part) => PART_NAMES[part]?.[mac ? 0 : 1] ?? capitalized(part)).join(mac ? '' : '+')
}

/** The binding in the editor's names: "Mod-Shift-K". */
export function toEditorKeyBinding(binding: string | null | undefined): string {
  if (!binding) return ''
  const parts = binding.toLowerCase().split('+')
  return parts.map((part) => PART_NAMES[part]?.[2] ?? EDITOR_KEY_NAMES[part] ?? capitalized(part)).join('-')
}
