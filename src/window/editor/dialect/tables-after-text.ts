import type { MarkdownConfig } from '@lezer/markdown'

const delimiters = /^\|?(?:\s*:?-+:?\s*\|)+(?:\s*:?-+:?\s*)?$/

const countCells = (row: string) => row.trim().replace(/\\./g, '').replace(/^\||\|$/g, '').split('|').length

/**
 * A table may follow a line of text without a blank line between them. The stock parser sees that only outside of
 * quotes and lists, so a table right under the title of a callout would stay text.
 */
export const tablesAfterText: MarkdownConfig = {
  parseBlock: [
    {
      name: 'TableAfterText',
      endLeaf(context, line) {
        if (!line.basePos || !line.text.includes('|', line.basePos)) return false
        const next = context.peekLine().replace(/^[\s>]+/, '')
        return delimiters.test(next) && countCells(line.text.slice(line.basePos)) === countCells(next)
      },
    },
  ],
}
