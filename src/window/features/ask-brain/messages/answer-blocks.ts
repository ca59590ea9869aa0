import { isPlainList, readBlocks, renderAskBrainAnswer } from './render-answer.ts'

/** Single items are drawn only after a line or a number with a full stop, and without blank lines between them. */
const evenList = (list: string) =>
  list
    .replace(/^[*+](?=\s)/gm, '-')
    .replace(/^(\d+)\)(?=\s)/gm, '$1.')
    .replace(/(?<=\S)([^\S\n]*\n)\s*\n(?=\S)/g, '$1')

/**
 * The parts of an answer between its blank lines; code, quotes and lists whole. While it is coming only the last one
 * changes, so that the others need not be drawn again.
 */
export function answerBlocks(answer: string): string[] {
  const blocks: string[] = []
  let isOpen = false
  for (const token of readBlocks(answer)) {
    const { type, raw } = token
    if (type !== 'space') blocks.push((isOpen ? blocks.pop()! : '') + (isPlainList(token) ? evenList(raw) : raw))
    isOpen = type !== 'space' && !/\n[^\S\n]*\n$/.test(raw)
  }
  return blocks.map((block) => block.replace(/^\n+/, '').trimEnd())
}

/** Renders one block as HTML. Text that directly follows a list, heading or code becomes a paragraph of its own. */
export const answerBlockHtml = (block: string, sourceIds?: readonly string[]): string =>
  renderAskBrainAnswer(block, sourceIds, (html) =>
    html.replace(/(?:<li.*?<\/li>)+/gs, '<ul>$&</ul>').replace(/(<\/(?:ul|h[123])>|__YORVCB__\d+__)<br>/g, '$1<p>'),
  )
