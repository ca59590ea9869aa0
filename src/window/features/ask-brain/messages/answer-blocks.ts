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
