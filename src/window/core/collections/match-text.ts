import { withoutAccents } from '../lib/without-accents.ts'

/** Of Latin only the plain letters count, of every other script all letters and digits. */
const BETWEEN_WORDS =
  /(?:(?![a-z0-9])[\p{Script_Extensions=Latin}\p{Script_Extensions=Common}\p{Script_Extensions=Inherited}]|[^\p{L}\p{M}\p{Nd}])+/gu

/** A text without case, accents and punctuation, to compare titles by. */
export const matchText = (text: string): string =>
  withoutAccents(text.toLowerCase(), 'NFKD')
    .replace(BETWEEN_WORDS, ' ')
    .trim()
    // As short as it can be written: covers are named by it.
    .normalize('NFC')

/** A collection's id of a name: Latin letters and digits, or "collection". */
export const collectionSlug = (name: string): string =>
  withoutAccents(name.toLowerCase(), 'NFKD')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || 'collection'
