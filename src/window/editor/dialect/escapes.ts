const escapedPunctuation = /\\([!-/:-@[-`{-~])/g

export const unescapeMarkdownPunctuation = (text: string) => text.replace(escapedPunctuation, '$1')

export const escapeHtmlText = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

export const escapeHtmlAttribute = (text: string) =>
  escapeHtmlText(text).replaceAll('"', '&quot;').replaceAll("'", '&#39;')

/** A link's destination may stand in angle brackets. */
export const withoutAngleBrackets = (url: string) => url.replace(/^</, '').replace(/>$/, '')
