/** Addresses with which office programs link a footnote's number to its text, and the other way round. */
const address =
  /^#(?:(?:_ftn|_edn|ftnt)(?<toNumber>_?ref)?(?<number>\d+)|sd(?:foot|end)note(?<place>\d+)(?<side>sym|anc))$/

/** Returns a link between a footnote and its number in Markdown, or null for any other link. */
export function footnoteMark(link: HTMLElement): string | null {
  const found = address.exec(link.getAttribute('href') ?? '')?.groups
  if (!found) return null
  // Endnotes are counted anew.
  const label = (/edn|end/.test(link.getAttribute('href')!) ? 'e' : '') + (found.number ?? found.place)
  return found.toNumber || found.side === 'anc' ? `[^${label}]: ` : `[^${label}]`
}

/** Takes numbers of footnotes out of the raised text around them, since Markdown raises them by itself. */
export function lowerFootnotes(body: HTMLElement): void {
  for (const link of body.querySelectorAll<HTMLElement>('sup > a[href^="#"]'))
    if (footnoteMark(link) && link.parentElement!.textContent === link.textContent)
      link.parentElement!.replaceWith(link)
}
