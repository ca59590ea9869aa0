/** Texts by key. Neither reading nor writing ever fails. */
export interface TextStorage {
  get(key: string): string | null
  /** False when the text was not kept. */
  set(key: string, value: string): boolean
}

/** The window's local storage, which may be full, switched off or missing. */
export const localTextStorage: TextStorage = {
  get(key) {
    try {
      return localStorage.getItem(key)
    } catch {
      return null
    }
  },
  set(key, value) {
    try {
      localStorage.setItem(key, value)
      return true
    } catch {
      return false
    }
  },
}
