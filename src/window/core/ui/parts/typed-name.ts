import { foldSearchText } from '#shared/search/index.ts'
import { isModifier, signOf } from '#shared/shortcut-key.ts'

/** Letters that follow each other within this time belong to one name. */
const PAUSE_MS = 700

type Press = Parameters<typeof signOf>[0] & Pick<KeyboardEvent, 'altKey' | 'timeStamp'>

/** Joins the letters of a name that the user types to reach an entry of a list. */
export function createTypedName() {
  let typed = ''
  let typedAt = -PAUSE_MS

  /** Returns what was typed so far, or '' for other keys. A space only continues a name: by itself it chooses an entry. */
  return (event: Press): string => {
    const sign = event.altKey ? null : signOf(event)
    const before = event.timeStamp - typedAt < PAUSE_MS ? typed : ''
    // An arrow key ends the name: what follows it means another entry.
    if (!sign && !isModifier(event)) typed = ''
    if (!sign || (sign === ' ' && !before)) return ''
    typed = before + sign.toLowerCase()
    typedAt = event.timeStamp
    return typed
  }
}

/**
 * Returns the index of the entry that the typed letters mean, or -1. They begin its name, or that of a folder at the end
 * of a path. The same letter again means the next such entry after the one that is reached.
 */
export function findTypedName<Entry>(
  entries: readonly Entry[],
  nameOf: (entry: Entry) => string,
  typed: string,
  reached: number,
): number {
  const isOneLetter = typed === typed[0]!.repeat(typed.length)
  const words = foldSearchText(isOneLetter ? typed[0]! : typed)
  const start = isOneLetter ? reached + 1 : Math.max(reached, 0)
  let inPath = -1
  for (let step = 0; step < entries.length; step++) {
    const at = (start + step) % entries.length
    const name = foldSearchText(nameOf(entries[at]!))
    if (name.startsWith(words)) return at
    if (inPath < 0 && name.includes(`/${words}`)) inPath = at
  }
  return inPath
}
