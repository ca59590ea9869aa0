/** Links and inline code: their words mean nothing more, so no date, tag or priority is read from them. */
export const LITERAL_SPANS = new RegExp(
  [
    '(?<!`)(`+)(?!`).*?[^`]\\1(?!`)',
    String.raw`\[\[[^[\]]*\]\]`,
    String.raw`\[[^[\]]*\]\([^()]*\)`,
    String.raw`<[^<>\s:]+:[^<>]*>`,
    String.raw`(?<![a-z\d+.-])[a-z][a-z\d+.-]*:\/\/\S+`,
  ].join('|'),
  'gi',
)

/** Replaces links and inline code by as many characters that no pattern looks for. */
export const withoutLiterals = (text: string): string =>
  text.replace(LITERAL_SPANS, (span) => '\uFFFC'.repeat(span.length))
