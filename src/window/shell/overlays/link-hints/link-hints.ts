/** Letters that are easy to reach on the keyboard. */
const LINK_HINT_ALPHABET = 'sadfjklewcmpgh'

const LINK_HINT_TARGET_SELECTOR =
  'button:not(:disabled), a[href], [role="treeitem"], [role="button"]:not([aria-disabled="true"])'

export interface LinkHint {
  label: string
  rect: DOMRect
  el: HTMLElement
}

/**
 * Returns a letter for each target, or two letters if there are more targets than letters. There are at most 196
 * labels.
 */
export function buildLinkHintLabels(count: number): string[] {
  const letters = [...LINK_HINT_ALPHABET]
  const labels = count > letters.length ? letters.flatMap((first) => letters.map((second) => first + second)) : letters
  return labels.slice(0, count)
}

function isLinkHintVisible(element: HTMLElement): boolean {
  const { position, visibility } = getComputedStyle(element)
  if (!element.offsetParent && position !== 'fixed') return false
  const { width, height, top, bottom, left, right } = element.getBoundingClientRect()
  if (width <= 1 || height <= 1 || visibility === 'hidden') return false
  return bottom >= 0 && top <= innerHeight && right >= 0 && left <= innerWidth
}

const collectLinkHintTargets = (): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(LINK_HINT_TARGET_SELECTOR)].filter(
    (element) => !element.closest('.cm-editor, [data-link-hints-overlay]') && isLinkHintVisible(element),
  )

export function makeLinkHints(): LinkHint[] {
  const targets = collectLinkHintTargets()
  return buildLinkHintLabels(targets.length).map((label, index) => {
    const el = targets[index]!
    return { label, rect: el.getBoundingClientRect(), el }
  })
}

/** Returns the typed letters including this key, or null if no label begins with them. */
export function typeLinkHint(typed: string, key: string, labels: readonly string[]): string | null {
  if (key === 'Backspace') return typed.slice(0, -1)
  const letter = key.toLowerCase()
  if (letter.length !== 1 || !LINK_HINT_ALPHABET.includes(letter)) return null
  const next = typed + letter
  return labels.some((label) => label.startsWith(next)) ? next : null
}
