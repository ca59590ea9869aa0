import { createHash } from 'node:crypto'
import type { Desktop } from '#desktop'

/** Blanks, line breaks and bullets may change on the way through the clipboard. */
const fingerprintOf = (text: string) =>
  createHash('sha256')
    .update(text.replace(/[^\p{L}\p{N}]+/gu, ''))
    .digest('base64')

/** The clipboard, and what of it may be filed. That is remembered only here, since no page may store private words. */
export function createCopiedText(clipboard: Desktop['clipboard']) {
  const privateTexts = new Set<string>()
  /** Not to be filed again before something else is copied; undefined until the first look. */
  let settled: string | undefined

  return {
    readText: () => clipboard.readText(),
    writeText(text: string) {
      settled ??= ''
      return clipboard.writeText(text)
    },
    /** Empty when there is nothing new, or nothing that may be filed. */
    async readNew(): Promise<string> {
      const text = await clipboard.readText()
      settled ??= text
      if (text === settled || (await clipboard.holdsSecret())) return ''
      // The mark, or its absence, may already belong to another text.
      const isSame = (await clipboard.readText()) === text
      return isSame && !privateTexts.has(fingerprintOf(text)) ? text : ''
    },
    settle: (text: string) => void (settled = text),
    keepPrivate: (text: string) => void privateTexts.add(fingerprintOf(text)),
  }
}
