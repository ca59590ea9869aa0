/** Accents of Latin letters. Vowel signs and marks of other scripts belong to their words. */
const ACCENTS = /[\u0300-\u036f]/g

/** "NFKD" also takes apart what is one sign only to look well, such as "ﬁ". */
export const withoutAccents = (text: string, form: 'NFD' | 'NFKD' = 'NFD'): string =>
  text.normalize(form).replace(ACCENTS, '')
