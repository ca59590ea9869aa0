/**
 * Returns the sorted letters and digits of a formula, by which its drawing is recognized, since the drawing may have
 * them in another order.
 */
function lettersOf(text: string): string {
  const letters = text.normalize('NFKC').replace(/[^\p{L}\p{N}]/gu, '')
  return [...letters].sort().join('') || text.trim()
}

/** Returns a formula's TeX source in one line, or an empty text if the page doesn't contain it. */
export function texOf(math: Element): string {
  // Chromium doesn't copy annotations. The alternative text may contain TeX or plain words.
  const spoken = math.getAttribute('alttext') ?? ''
  const source = math.querySelector('annotation[encoding$="tex" i]')?.textContent
  const tex = source ?? (/[\\^_{]/.test(spoken) ? spoken : '')
  // On a single line, a TeX comment would hide everything after it.
  return tex
    .replace(/(?<!\\)%.*/g, '')
    .replace(/\s+/g, ' ')
    .trim()
}

/**
 * Removes the drawing of a formula. Pages hide the "math" element for screen readers, and show a picture or positioned
 * characters beside it.
 */
function dropDrawings(math: Element): void {
  const letters = lettersOf((math.querySelector('semantics')?.firstElementChild ?? math).textContent)
  const source = lettersOf(texOf(math))
  const isDrawing = (element: Element) =>
    element.localName === 'img'
      ? source !== '' && lettersOf(element.getAttribute('alt') ?? '') === source
      : element.ariaHidden === 'true' && lettersOf(element.textContent) === letters
  // The "math" element and the drawing each have their own parent elements.
  let part: Element | null = math
  while (part) {
    for (const beside of [part.previousElementSibling, part.nextElementSibling]) {
      if (beside && isDrawing(beside)) beside.remove()
    }
    const parent: Element | null = part.parentElement
    part = parent?.childElementCount === 1 ? parent : null
  }
}

/** Writes fractions and roots as text, so that "½" doesn't become "12". */
function spellOut(math: Element): void {
  for (const note of math.querySelectorAll('annotation, annotation-xml')) note.remove()
  const place = (element: Element | undefined, name: 'sub' | 'sup') => {
    if (!element) return
    const placed = math.ownerDocument.createElement(name)
    element.replaceWith(placed)
    placed.append(element)
  }
  const enclose = (element: Element | undefined) => {
    if (element && !/^[\p{L}\p{N}.,\s]*$/u.test(element.textContent)) {
      element.prepend('(')
      element.append(')')
    }
  }
  for (const part of math.querySelectorAll('msub, msup, msubsup, mfrac, msqrt')) {
    const [first, second, third] = part.children
    switch (part.localName) {
      case 'mfrac':
        enclose(first)
        enclose(second)
        second?.before('/')
        break
      case 'msqrt':
        enclose(part)
        part.prepend('√')
        break
      default:
        place(second, part.localName === 'msup' ? 'sup' : 'sub')
        place(third, 'sup')
    }
  }
}

/** Leaves each formula of a page only once: as TeX if possible, otherwise as text. */
export function tidyFormulas(body: HTMLElement): void {
  for (const math of body.querySelectorAll('math')) {
    dropDrawings(math)
    if (!texOf(math)) spellOut(math)
  }
}
