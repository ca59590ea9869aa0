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
