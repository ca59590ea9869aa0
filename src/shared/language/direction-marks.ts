/**
 * The invisible marks that set the direction of text, as ranges of a character class. Copied names and dates often have
 * them. The joiners of Persian, Indic scripts and emoji are none: words are spelled with them.
 */
export const DIRECTION_MARKS = '\\u061c\\u200e\\u200f\\u202a-\\u202e\\u2066-\\u2069'
const ALL_MARKS = new RegExp(`[${DIRECTION_MARKS}]`, 'g')

export const withoutDirectionMarks = (text: string): string => text.replace(ALL_MARKS, '')
