export interface TaskProgress {
  checked: number
  total: number
}

/** Counts the checkboxes in a note's text. Tasks in progress are still to be done. Returns null if there are none. */
export function taskProgressOf(text: string): TaskProgress | null {
  // Blanks, but no line breaks: from each of many empty lines the search would run to the last one.
  const checked = text.match(/^[\t\p{Zs}>]*- \[x\]/gimu)?.length ?? 0
  const total = checked + (text.match(/^[\t\p{Zs}>]*- \[[ /]\]/gmu)?.length ?? 0)
  return total ? { checked, total } : null
}
