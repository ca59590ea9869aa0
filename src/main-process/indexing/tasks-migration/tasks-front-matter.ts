import { frontMatterOf, mergeFrontMatter, readTasksKey } from '#shared/markdown/index.ts'

/** Marks a note as one whose checklists are all tasks, unless its front matter already says something about them. */
export function ensureTasksFrontMatter(text: string): string {
  if (readTasksKey(text) !== undefined) return text
  const newLine = /^[^\n]*\r\n/.test(text) ? '\r\n' : '\n'
  return mergeFrontMatter(frontMatterOf(text) ? text : newLine + text, { tasks: 'auto' })
}
