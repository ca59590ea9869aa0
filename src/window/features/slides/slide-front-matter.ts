import { readFrontMatterLines, withoutFrontMatter } from '#shared/markdown/index.ts'

const SLIDE_THEME_NAME = 'yorv'

/** The fields of a note's front matter that the slide renderer gets. All others are left out. */
const directives = new Set(
  'marp theme paginate header footer class _class size backgroundColor color style headingDivider'.split(' '),
)

const defaults = { marp: 'true', theme: SLIDE_THEME_NAME, paginate: 'true' }

/** The note with a front matter that holds nothing but directives for its slides. */
export function normalizeSlideFrontMatter(markdown: string): string {
  const kept = new Map([...readFrontMatterLines(markdown)].filter(([key]) => directives.has(key)))
  const missing = Object.entries(defaults).filter(([key]) => !kept.has(key))
  const lines = [...missing.map(([key, value]) => `${key}: ${value}`), ...kept.values()]
  return ['---', ...lines, '---', '', withoutFrontMatter(markdown)].join('\n')
}
