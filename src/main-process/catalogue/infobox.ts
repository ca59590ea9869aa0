const LIST_TEMPLATES = ['plainlist', 'plain list', 'unbulleted list', 'ubl', 'flatlist', 'hlist', 'nowrap']
/** Templates stand in each other, and each pass resolves the innermost. */
const MOST_PASSES = 4

/** Returns the value of a field in an article's infobox, as the wikitext contains it. */
export function infoboxField(wikitext: string, name: string): string | undefined {
  // The field's value ends where a line begins the next field or ends the box.
  const field = new RegExp(`^[ \\t]*\\|[ \\t]*${name}[ \\t]*=(.*(?:\\n(?![ \\t]*[|}]).*)*)`, 'im')
  const value = field
    .exec(wikitext)?.[1]
    ?.replace(/<!--[\s\S]*?(?:-->|$)/g, '')
    .replace(/<ref\b[^<>]*\/>/gi, '')
    .replace(/<ref\b[\s\S]*?(?:<\/ref>|$)/gi, '')
    .trim()
  return value || undefined
}

/** The names in a field, whichever of the many ways to write a list its authors chose. */
export function infoboxList(wikitext: string, name: string): string | undefined {
  let value = infoboxField(wikitext, name)?.replace(/\[\[(?:[^\][|]*\|)?([^\][|]*)\]\]/g, '$1') ?? ''
  for (let pass = 0; pass < MOST_PASSES && value.includes('{{'); pass++) {
    value = value.replace(/\{\{([^{}]*)\}\}/g, (_template, inner: string) => {
      const [template = '', ...parameters] = inner.split('|')
      return LIST_TEMPLATES.includes(template.trim().toLowerCase()) ? `|${parameters.join('|')}` : ''
    })
  }
  const names = value
    .split(/<br\s*\/?>|[\n|*]/i)
    .map((piece) =>
      piece
        .replace(/<[^<>]*>/g, '')
        .replace(/'{2,}/g, '')
        .replaceAll('&nbsp;', ' ')
        .trim(),
    )
    .filter((piece) => piece && !/[{}[\]=]/.test(piece))
  return names.join(', ') || undefined
}

export function filmRuntimeMinutes(wikitext: string): number | undefined {
  const runtime = infoboxField(wikitext, 'runtime') ?? ''
  const template = /\{\{\s*(?:film\s+)?runtime\s*\|\s*(\d+)\s*(?:\|\s*(\d+))?/i.exec(runtime)
  if (template) return template[2] ? Number(template[1]) * 60 + Number(template[2]) : Number(template[1])
  const minutes = /(?<!\d)(\d{1,3})(?:[ \t\u00a0]|&nbsp;)*min/i.exec(runtime)
  return minutes ? Number(minutes[1]) : undefined
}
