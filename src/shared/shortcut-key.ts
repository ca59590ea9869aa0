/** The fields of a keyboard event that are needed here. */
export interface PressedKey {
  key: string
  code?: string
  keyCode?: number
}

const signs: Record<string, string> = { Comma: ',', Period: '.', Slash: '/', BracketLeft: '[', BracketRight: ']' }

/**
 * Returns the key as shortcuts name it, in lower case. On an Arabic or Russian keyboard, this is not the letter that
 * the key types.
 */
export function shortcutKeyOf({ key, code = '', keyCode = 0 }: PressedKey): string {
  if (/\p{Script=Latin}/u.test(key)) return key.toLowerCase()
  if (keyCode >= 65 && keyCode <= 90) return String.fromCharCode(keyCode).toLowerCase()
  return (/\p{L}/u.test(key) && signs[code]) || key.toLowerCase()
}

/**
 * Has to be called before anything else reads the key. With Caps Lock, Ctrl+Shift+K reports a small letter and Ctrl+K a
 * capital one, so an editor would take each for the other command.
 */
export function readWithoutCapsLock(event: PressedWith & { shiftKey: boolean }): void {
  const { key, shiftKey } = event
  if (!isCommandPress(event) || !event.getModifierState('CapsLock') || !/^\p{L}$/u.test(key)) return
  Object.defineProperty(event, 'key', { value: shiftKey ? key.toUpperCase() : key.toLowerCase() })
}

const modifiers = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])
export const isModifier = ({ key }: PressedKey): boolean => modifiers.has(key)

interface PressedWith extends PressedKey {
  ctrlKey: boolean
  metaKey: boolean
  getModifierState(key: string): boolean
}

/**
 * Whether the key press can be a command. With AltGraph a key types a character, although Control also seems to be
 * pressed.
 */
export const isCommandPress = (event: PressedWith): boolean =>
  (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')

/** Returns the character that the key types, or null. Other keys may report a control character. */
export const signOf = (event: PressedWith): string | null =>
  isCommandPress(event) || [...event.key].length !== 1 || event.key < ' ' ? null : event.key

const TURNS: Partial<Record<string, 'undo' | 'redo'>> = { z: 'undo', 'shift+z': 'redo', y: 'redo' }

/** Whether the keys take something back or do it again. */
export const turnOf = (event: PressedWith & { shiftKey: boolean; altKey: boolean }): 'undo' | 'redo' | undefined =>
  isCommandPress(event) && !event.altKey ? TURNS[(event.shiftKey ? 'shift+' : '') + shortcutKeyOf(event)] : undefined
