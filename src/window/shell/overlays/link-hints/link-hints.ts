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

/** The middle of the part that lies in the window. Without such a part, the result is outside of the window, too. */
const middleInView = (start: number, end: number, size: number) =>
  end < 0 || start > size ? -1 : (Math.max(start, 0) + Math.min(end, size)) / 2

function isLinkHintVisible(element: HTMLElement): boolean {
  const { position, visibility } = getComputedStyle(element)
  if (!element.offsetParent && position !== 'fixed') return false
  const { width, height, top, bottom, left, right } = element.getBoundingClientRect()
  if (width <= 1 || height <= 1 || visibility === 'hidden') return false
  // A dialog may cover the element, or the list that holds it may be scrolled.
  const [x, y] = [middleInView(left, right, innerWidth), middleInView(top, bottom, innerHeight)]
  return element.contains(document.elementFromPoint(x, y))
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
