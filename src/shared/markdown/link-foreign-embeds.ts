/** Puts links in place of the pictures and embeds of other hosts whose address is meant. */
async function linkEmbeds(text: string, before: string, isMeant: (address: string) => boolean): Promise<string> {
  // Loaded here, because this file needs a Markdown parser, which the start of the program doesn't.
  const { foreignEmbeds, withoutAnyEmbed } = await import('./foreign-embeds.ts')
  try {
    let safe = text
    // What is left of one may make another.
    for (let pass = 0; pass < 5; pass++) {
      const whole = before + safe
      const found = foreignEmbeds(whole).filter(({ address }) => isMeant(address))
      if (!found.length) return safe
      let at = before.length
      let linked = ''
      for (const { from, to, link } of found) {
        if (from < at) continue
        linked += whole.slice(at, from) + link
        at = to
      }
      safe = linked + whole.slice(at)
    }
  } catch (error) {
    // The patterns can't read tags of many megabytes.
    if (!(error instanceof RangeError)) throw error
  }
  return withoutAnyEmbed(text)
}

/**
 * A text written by a model, with links in place of pictures and embeds of other hosts: their addresses could carry
 * away what the model has read. What the given text showed already stays, and so does code. `before` is the part of the
 * given text behind which the new one will stand, if that may change how it is read.
 */
export async function linkForeignEmbeds(text: string, given = '', before = ''): Promise<string> {
  const shown = new Set<string>()
  if (given) {
    const { foreignEmbeds } = await import('./foreign-embeds.ts')
    try {
      for (const { address } of foreignEmbeds(given)) shown.add(address)
    } catch (error) {
      // What can't be read is not known to have shown anything.
      if (!(error instanceof RangeError)) throw error
    }
  }
  return linkEmbeds(text, before, (address) => !shown.has(address))
}

/**
 * The same for pictures and embeds with this word in their address, such as one that stands for a text of the user. A
 * tag's name loads nothing.
 */
export const linkEmbedsThatName = (text: string, word: string): Promise<string> =>
  linkEmbeds(text, '', (address) => address.replace(/^<[\w:-]+/, '').includes(word))
