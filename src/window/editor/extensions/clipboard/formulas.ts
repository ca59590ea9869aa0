const lookalikes: Record<string, string> = { '^': 'ˆ', '~': '˜' }

function textToTex(text: string): string {
  const shown = text
    .replace(/[\u2061-\u2064]/g, '')
    .replace(/\s+/g, ' ')
    .replaceAll('\\', '∖')
  return /[\p{L}\s]{2}/u.test(shown)
    ? `\\text{${shown.replace(/[{}$]/g, '\\$&')}}`
    : shown.replace(/[{}$&#%_^~]/g, (sign) => lookalikes[sign] ?? `\\${sign}`)
}

/** A single sign such as “∑” stays without brackets, since they would put its limits beside it. */
const group = (base: string) => (base.length > 1 ? `{${base}}` : base)
const withLimits = (base = '', below = '', above?: string) => `${group(base)}_{${below}}${above ? `^{${above}}` : ''}`

/** The end of a selection can leave out any of their parts. */
const elements: Record<string, (...parts: string[]) => string> = {
  annotation: () => '',
  'annotation-xml': () => '',
  mfrac: (over = '', under = '') => `\\frac{${over}}{${under}}`,
  msqrt: (...parts) => `\\sqrt{${parts.join('')}}`,
  mroot: (base = '', root = '') => `\\sqrt[${root}]{${base}}`,
  mover: (base = '', above = '') => `\\overset{${above}}{${base}}`,
  msup: (base = '', above = '') => `${group(base)}^{${above}}`,
  msub: withLimits,
  munder: withLimits,
  msubsup: withLimits,
  munderover: withLimits,
  mtr: (...cells) => cells.join(' & '),
  mtable: (...rows) => `\\begin{matrix}${rows.join(' \\\\ ')}\\end{matrix}`,
}

/** Returns a formula as TeX. Chromium doesn't copy the TeX source that pages contain. */
export function texOf(node: Element): string {
  const parts = Array.from(node.children, texOf)
  return elements[node.localName]?.(...parts) ?? (parts.join('') || textToTex(node.textContent))
}
