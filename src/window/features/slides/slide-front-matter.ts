import { withoutFrontMatter } from '#shared/markdown/index.ts'

const SLIDE_THEME_NAME = 'yorv'

/** What a note may say about its slides; all else of its front matter is none of the renderer's business. */
const directives = new Set(
  'marp theme paginate header footer class _class size backgroundColor color style headingDivider'.split(' '),
)

const defaults = { marp: 'true', theme: SLIDE_THEME_NAME, paginate: 'true' }

/** The note with a front matter that holds nothing but directives for its slides. */
export function normalizeSlideFrontMatter(markdown: string): string {
  const text = withoutFrontMatter(markdown)
  const kept = new Map<string, string>()
  for (const line of markdown.slice(0, markdown.length - text.length).split(/\r?\n/)) {
    const key = /^([a-z_]\w*)\s*:/i.exec(line)?.[1]
    if (key && directives.has(key)) kept.set(key, line)
  }
  const missing = Object.entries(defaults).filter(([key]) => !kept.has(key))
  return ['---', ...missing.map(([key, value]) => `${key}: ${value}`), ...kept.values(), '---', '', text].join('\n')
}
