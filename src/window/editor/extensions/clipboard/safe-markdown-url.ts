const allowedSchemes = new Set(['http', 'https', 'mailto', 'tel'])

/** A pasted address as a link's target, null for one that must not be followed. */
export function safeMarkdownUrl(value: string | null): string | null {
  const url = value?.trim()
  if (!url || /[\r\n\0]/.test(url)) return null
  // Browsers overlook these signs, so they must not hide a scheme.
  const scheme = /^([a-z\d+.-]+):/i.exec(url.replace(/[\0-\x20\x7f-\x9f]/g, ''))
  if (scheme && !allowedSchemes.has(scheme[1]!.toLowerCase())) return null
  const safe = url.replaceAll('<', '%3C').replaceAll('>', '%3E')
  return /[\s()]/.test(safe) ? `<${safe}>` : safe
}
