import { frontMatterOf } from '#shared/markdown/index.ts'

/** Marks a note as one whose checklists are all tasks, unless its front matter already says something about them. */
export function ensureTasksFrontMatter(text: string): string {
  const newLine = /^[^\n]*\r\n/.test(text) ? '\r\n' : '\n'
  const block = frontMatterOf(text)
  if (!block) return ['---', 'tasks: auto', '---', '', text].join(newLine)
  if (/^tasks:\s/im.test(block)) return text
  const closing = block.trimEnd().lastIndexOf('\n') + 1
  return `${text.slice(0, closing).trimEnd()}${newLine}tasks: auto${newLine}${text.slice(closing)}`
}
