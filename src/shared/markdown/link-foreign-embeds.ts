/**
 * A text written by a model, with links in place of pictures and embeds of other hosts: their addresses could carry
 * away what the model has read. What the given text showed already stays, and so does code. `before` is the part of the
 * given text behind which the new one will stand, if that may change how it is read.
 */
export async function linkForeignEmbeds(text: string, given = '', before = ''): Promise<string> {
  // It brings a reader of Markdown along, which nothing else of a start needs.
  const { foreignEmbeds, withoutAnyEmbed } = await import('./foreign-embeds.ts')
  try {
    const shown = new Set(foreignEmbeds(given).map(({ address }) => address))
    let safe = text
    // What is left of one may make another.
    for (let pass = 0; pass < 5; pass++) {
      const found = foreignEmbeds(before + safe).filter(({ address }) => !shown.has(address))
      if (!found.length) return safe
      if (!found.every(({ raw }) => safe.includes(raw))) break
      for (const { raw, link } of found) safe = safe.replaceAll(raw, () => link)
    }
  } catch (error) {
    // Quotes in thousands of quotes can't be read.
    if (!(error instanceof RangeError)) throw error
  }
  return withoutAnyEmbed(text)
}
