export interface TaskProgress {
  checked: number
  total: number
}

/** Counts the checkboxes in a note's text. Returns null if there are none. */
export function taskProgressOf(text: string): TaskProgress | null {
  const checked = text.match(/^[\s>]*- \[x\]/gim)?.length ?? 0
  const total = checked + (text.match(/^[\s>]*- \[ \]/gm)?.length ?? 0)
  return total ? { checked, total } : null
}
