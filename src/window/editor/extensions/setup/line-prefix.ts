export interface LinePrefix {
  /** Blanks and quote marks. */
  indent: string
  /** A list marker with its task box and the blanks behind both, "" without one. */
  marker: string
}

const prefix = /^([>\s]*)((?:[-*+]|\d+[.)])\s(?:\[.\]\s)?)?/u

/** What stands before a line's own words. */
export function linePrefix(text: string): LinePrefix {
  const [, indent = '', marker = ''] = prefix.exec(text)!
  return { indent, marker }
}
