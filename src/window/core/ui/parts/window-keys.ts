interface KeyPress {
  key: string
  ctrlKey: boolean
  metaKey: boolean
}

/**
 * New, close, reload: the browser below the window has a meaning of its own for these keys, and closes the window.
 * Whoever keeps keys to itself lets these through, or prevents them.
 */
export const isWindowKey = ({ key, ctrlKey, metaKey }: KeyPress): boolean =>
  (ctrlKey || metaKey) && /^[wntr]$/i.test(key)
