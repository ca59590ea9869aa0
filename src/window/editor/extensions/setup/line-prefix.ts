export interface LinePrefix {
  /** The spaces and quote marks at the start of the line. */
  indent: string
  /** The list marker with its task box and the spaces behind them, or "" if there is none. */
  marker: string
}

const prefix = /^([>\s]*)((?:[-*+]|\d+[.)])\s(?:\[.\]\s)?)?/u

/** Returns the marks before the first word of a line. */
export function linePrefix(text: string): LinePrefix {
  const [, indent = '', marker = ''] = prefix.exec(text)!
  return { indent, marker }
}

/** Returns the marks of the quotes or callouts that a line belongs to. */
export const quoteMarks = (text: string): string => /^(?:> ?)*/.exec(text)![0]
