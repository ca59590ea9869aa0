import { renderAskBrainAnswer } from './render-answer.ts'

/**
 * The parts of an answer between its blank lines, code blocks whole. While it is coming only the last one changes, so
 * that the others need not be drawn again.
 */
export function answerBlocks(answer: string): string[] {
  const blocks: string[] = []
  let lines: string[] = []
  let isInCode = false
  const end = () => {
    if (lines.length) blocks.push(lines.join('\n'))
    lines = []
  }
  for (const line of answer.split('\n')) {
    if (!line.trim() && !isInCode) end()
    else lines.push(line)
    if (line.split('```').length % 2 === 0) isInCode = !isInCode
  }
  end()
  return blocks
}

/** One block as HTML, its items in a list, and what follows a list, heading or code in a paragraph of its own. */
export const answerBlockHtml = (block: string): string =>
  renderAskBrainAnswer(block)
    .replace(/(?:<li.*?<\/li>)+/gs, '<ul>$&</ul>')
    .replace(/(<\/(?:ul|pre|h[123])>)<br>/g, '$1<p>')
