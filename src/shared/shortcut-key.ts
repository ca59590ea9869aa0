/** A keyboard event fits. */
export interface PressedKey {
  key: string
  code?: string
  keyCode?: number
}

const signs: Record<string, string> = { Comma: ',', Period: '.', Slash: '/', BracketLeft: '[', BracketRight: ']' }

/** The key as a shortcut names it, in small letters. On an Arabic or Russian keyboard that is not what it types. */
export function shortcutKeyOf({ key, code = '', keyCode = 0 }: PressedKey): string {
  if (/\p{Script=Latin}/u.test(key)) return key.toLowerCase()
  if (keyCode >= 65 && keyCode <= 90) return String.fromCharCode(keyCode).toLowerCase()
  return (/\p{L}/u.test(key) && signs[code]) || key.toLowerCase()
}

const modifiers = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])
export const isModifier = ({ key }: PressedKey): boolean => modifiers.has(key)

interface PressedWith extends PressedKey {
  ctrlKey: boolean
  metaKey: boolean
  getModifierState(key: string): boolean
}

/** With AltGraph a key types a sign, although Control seems to be pressed, too. */
export const isCommandPress = (event: PressedWith): boolean =>
  (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')

/** What the key writes into a text, if it does. Keys without a sign may report a control character. */
export const signOf = (event: PressedWith): string | null =>
  isCommandPress(event) || [...event.key].length !== 1 || event.key < ' ' ? null : event.key
