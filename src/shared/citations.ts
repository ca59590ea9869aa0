/** Marks in an answer of the assistant that name its sources: "[S2]", and also "[S1, S3]". */
const CITATION = /\[S\d+(?:\s*[,;]\s*S\d+)*\]/gi
const WITH_SPACE = new RegExp(String.raw`(?<!\s)\s*${CITATION.source}`, 'gi')

const idsIn = (mark: string): string[] => mark.toUpperCase().match(/S\d+/g) ?? []

/** Each source once, in the order in which they are cited. */
export const citedSourceIds = (answer: string): string[] => [...new Set((answer.match(CITATION) ?? []).flatMap(idsIn))]

/** `replace` gets the sources that a mark names, and the mark itself. */
export const replaceCitations = (answer: string, replace: (ids: string[], mark: string) => string): string =>
  answer.replace(CITATION, (mark) => replace(idsIn(mark), mark))

export const withoutCitations = (answer: string): string => answer.replace(WITH_SPACE, '')
