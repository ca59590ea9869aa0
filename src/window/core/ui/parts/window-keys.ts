interface KeyPress {
  key: string
  ctrlKey: boolean
  metaKey: boolean
}

/**
 * New, close, reload: the browser that shows the window has its own shortcuts for these keys, which would close it. A
 * handler that stops the propagation of keys must let these through, or prevent their default.
 */
export const isWindowKey = ({ key, ctrlKey, metaKey }: KeyPress): boolean =>
  (ctrlKey || metaKey) && /^[wntr]$/i.test(key)

/** A field inside a list keeps the other keys from it, but the window's shortcuts work everywhere. */
export const isShortcutPress = ({ key, ctrlKey, metaKey }: KeyPress): boolean =>
  ctrlKey || metaKey ? (key.length === 1 && key !== ' ') || /^(?:Tab|Page\w+)$/.test(key) : key === 'F6'
