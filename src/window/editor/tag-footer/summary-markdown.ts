import type { NoteSummary } from '#shared/channels/assistant.ts'

/** What is added to the end of a note for its summary. */
export function summaryMarkdown({ summary, actionItems, keyDates, risks }: NoteSummary): string {
  const sections: [heading: string, lines: string[]][] = [
    ['Action Items', actionItems.map((item) => `- [ ] ${item}`)],
    ['Key Dates', keyDates.map(({ date, context }) => `- **${date}** - ${context}`)],
    ['Risks', risks.map((risk) => `- ${risk}`)],
  ]
  const parts = sections
    .filter(([, lines]) => lines.length)
    .map(([heading, lines]) => `\n\n\n### ${heading}\n\n${lines.join('\n')}`)
  return `\n\n---\n\n## AI Summary\n\n${summary}${parts.join('')}\n\n`
}
