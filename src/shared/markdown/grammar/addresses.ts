const escapedPunctuation = /\\([!-/:-@[-`{-~])/g

export const unescapeMarkdownPunctuation = (text: string) => text.replace(escapedPunctuation, '$1')

/** A link's destination may stand in angle brackets. */
export const withoutAngleBrackets = (url: string) => url.replace(/^</, '').replace(/>$/, '')

export const normalizeLinkLabel = (label: string) =>
  label.replace(/^\[/, '').replace(/\]$/, '').trim().replace(/\s+/g, ' ').toLowerCase()
