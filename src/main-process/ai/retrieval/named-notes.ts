/** Said right before a title, they mean the note of that name. */
const TITLE_REFERENCE_PHRASES = ['note', 'file', 'document', 'page'].flatMap((thing) =>
  ['named', 'called', 'titled'].map((word) => `${thing} ${word}`),
)
/** A title of so many words is hardly said by chance. */
const ENOUGH_WORDS = 3

/** Letters and digits in words, so that "Q3 Plan – draft.md" is the same as "q3 plan draft". */
const normalizeTitleText = (text: string): string =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/\.(md|markdown)$/, '')
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()

const padded = (text: string) => ` ${text} `

/** Whatever stands between two marks: an apostrophe before them must not shift the pairs. */
const quotedSpans = (question: string): string[] => [
  ...question.split('[[').flatMap((rest) => (rest.includes(']]') ? rest.split(']]', 1) : [])),
  ...['"', "'", '`'].flatMap((mark) => question.split(mark).slice(1, -1)),
]

function questionQuotesTitle(question: string, title: string): boolean {
  const wanted = normalizeTitleText(title)
  return wanted !== '' && quotedSpans(question).some((span) => normalizeTitleText(span) === wanted)
}

export function questionNamesTitle(question: string, title: string): boolean {
  const wanted = normalizeTitleText(title)
  const asked = padded(normalizeTitleText(question))
  if (!wanted || !asked.includes(padded(wanted))) return false
  return (
    wanted.split(' ').length >= ENOUGH_WORDS ||
    TITLE_REFERENCE_PHRASES.some((phrase) => asked.includes(padded(`${phrase} ${wanted}`))) ||
    questionQuotesTitle(question, title)
  )
}

/** Finds the notes that a question names. The user means these notes, and not other results of the search. */
export const namedNoteResolver = {
  resolve<Note extends { title: string }>(question: string, candidates: Note[]): { matched: boolean; results: Note[] } {
    const named = candidates.filter(({ title }) => questionNamesTitle(question, title))
    if (named.length === 0) return { matched: false, results: candidates }
    const titles = named.map(({ title }) => normalizeTitleText(title))
    const isPartOfAnother = (title: string) =>
      titles.some((other) => other !== title && padded(other).includes(padded(title)))
    return { matched: true, results: named.filter((_note, at) => !isPartOfAnother(titles[at]!)) }
  },
  call: <Note extends { title: string }>(question: string, candidates: Note[]): Note[] =>
    namedNoteResolver.resolve(question, candidates).results,
}
