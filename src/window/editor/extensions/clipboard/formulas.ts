/** The letters and digits are what a formula and its drawing have in common, though not their order. */
function lettersOf(text: string): string {
  const letters = text.normalize('NFKC').replace(/[^\p{L}\p{N}]/gu, '')
  return [...letters].sort().join('') || text.trim()
}

/** The TeX that a page keeps within a formula, in one line; empty without any. */
export function texOf(math: Element): string {
  // Chromium copies no annotations. The text for those who don't see the formula may be TeX, too, or plain words.
  const spoken = math.getAttribute('alttext') ?? ''
  const source = math.querySelector('annotation[encoding$="tex" i]')?.textContent
  const tex = source ?? (/[\\^_{]/.test(spoken) ? spoken : '')
  // In one line, a comment would hide all that follows.
  return tex
    .replace(/(?<!\\)%.*/g, '')
    .replace(/\s+/g, ' ')
    .trim()
}

/** Pages hide the "math" element for screen readers, and show a drawing of it: a picture, or signs that have their places. */
function dropDrawings(math: Element): void {
  const letters = lettersOf((math.querySelector('semantics')?.firstElementChild ?? math).textContent)
  const source = lettersOf(texOf(math))
  const isDrawing = (element: Element) =>
    element.localName === 'img'
      ? source !== '' && lettersOf(element.getAttribute('alt') ?? '') === source
      : element.ariaHidden === 'true' && lettersOf(element.textContent) === letters
  // Each of the two stands in elements of its own.
  let part: Element | null = math
  while (part) {
    for (const beside of [part.previousElementSibling, part.nextElementSibling]) {
      if (beside && isDrawing(beside)) beside.remove()
    }
    const parent: Element | null = part.parentElement
    part = parent?.childElementCount === 1 ? parent : null
  }
}

/** Text has neither fractions nor roots: "½" must not become "12". */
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

/** Leaves each formula of a page once: as its TeX, or else as its text. */
export function tidyFormulas(body: HTMLElement): void {
  for (const math of body.querySelectorAll('math')) {
    dropDrawings(math)
    if (!texOf(math)) spellOut(math)
  }
}
