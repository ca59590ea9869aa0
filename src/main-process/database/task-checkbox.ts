import { statusToMarkdownCheckbox, taskTextOf } from '#shared/markdown'
import { rewriteNote } from '../vault/note-texts/index.ts'

const CHECKBOX = /^(\s*)- \[[ /xX>]\](?=\s+\S)/

/**
 * Writes a status into the checkbox of a line, counted from 1. Returns false if the line has no checkbox. With
 * `expectedText`, the line must still contain that task.
 */
export async function updateTaskInMarkdown(
  path: string,
  lineNumber: number,
  status: string,
  expectedText?: string,
): Promise<boolean> {
  let updated = false
  try {
    await rewriteNote(path, (text) => {
      const lines = text.split('\n')
      const line = lines[lineNumber - 1]
      if (line === undefined) {
        console.warn(`[updateTaskInMarkdown] Line ${lineNumber} out of range for ${path}`)
        return null
      }
      if (expectedText !== undefined && taskTextOf(line) !== expectedText) return null
      if (!CHECKBOX.test(line)) {
        console.warn(`[updateTaskInMarkdown] Line ${lineNumber} is not a task: ${line}`)
        return null
      }
      lines[lineNumber - 1] = line.replace(CHECKBOX, (_, indent: string) => indent + statusToMarkdownCheckbox(status))
      updated = true
      return lines.join('\n')
    })
    return updated
  } catch (error) {
    console.error(`[updateTaskInMarkdown] Error updating ${path}:`, error)
    return false
  }
}
