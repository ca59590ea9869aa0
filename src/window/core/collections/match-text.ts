import { withoutAccents } from '../lib/without-accents.ts'

/**
 * Matches the characters between words. In Latin script only plain letters belong to a word, in all other scripts all
 * letters and digits.
 */
const BETWEEN_WORDS =
  /(?:(?![a-z0-9])[\p{Script_Extensions=Latin}\p{Script_Extensions=Common}\p{Script_Extensions=Inherited}]|[^\p{L}\p{M}\p{Nd}])+/gu

/** A text without case, accents and punctuation, to compare titles by. */
export const matchText = (text: string): string =>
  withoutAccents(text.toLowerCase(), 'NFKD')
    .replace(BETWEEN_WORDS, ' ')
    .trim()
    // Uses the shortest Unicode form, since the files of covers are named by this text.
    .normalize('NFC')

/** A collection's id of a name: Latin letters and digits, or "collection". */
export const collectionSlug = (name: string): string =>
  withoutAccents(name.toLowerCase(), 'NFKD')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || 'collection'
